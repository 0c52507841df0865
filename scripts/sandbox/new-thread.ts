/**
 * A thread on the stand-in of Reddit whose people no sample agent has answered: the trial of an agent that the user
 * sets up finds somebody there.
 */
export const NEW_THREAD = `
## Third late invoice this year. Do you say something, or do you wait?
r/freelance by pixel_petra, 5h ago, 74 points, Question

I design menus for restaurants. They love the menu, they print the menu, and then it takes them three months to pay for the menu.

What do you write when a client is two weeks over the payment terms?

- grout_and_tile, 4h ago, 31 points: I call. Nobody likes it, me least of all, but on the phone they have to say a date. How do you do it without sounding angry?
- vera_voiceover, 3h ago, 18 points: I send the same invoice again with the word "copy" on it. Half of them pay then, and I have never found out why.
- oak_street_web, 2h ago, 9 points: Half before the work begins. Has anybody here lost a client over that?
`;
