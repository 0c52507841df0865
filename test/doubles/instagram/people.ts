// The people on the stand-in. They are given in this text format:
//
//   loaf_and_order, 1.2K followers: Baker in Leeds. Two hundred loaves a night.
//   aunt_rosa, 31 followers, private: Family only.

export interface Person {
  bio: string;
  /** As the site writes the number. */
  followers: string;
  isPrivate: boolean;
}

const PERSON = /^(\w[\w.]*), ([\d.,]+[KM]?) followers(, private)?: (.*)$/gm;

export function readPeople(text: string): Map<string, Person> {
  return new Map(
    [...text.matchAll(PERSON)].map(([, handle, followers, isPrivate, bio]) => [
      handle,
      { bio, followers, isPrivate: isPrivate !== undefined },
    ]),
  );
}
