// Decides whether and how a reply may name the user's product.

const NO_PRODUCT = 'Do NOT mention any product.';
const NO_MENTION = `${NO_PRODUCT} Reply purely as a community member adding value.`;

interface Mode {
  /** Which posts are suitable in this mode. Used when posts are chosen. */
  posture: string;
  ownWords: string;
  withPhrase(phrase: string): string;
}

const MODES: Record<string, Mode> = {
  relevant: {
    posture: 'Brand mentions: only when relevant. Favor posts that describe a problem.',
    ownWords:
      'Only when the post describes a problem your product directly solves, close with one short sentence that offers it for exactly that, and that is easy to ignore. Otherwise mention no product.',
    withPhrase: (phrase) =>
      `Only when the person asks about something your product solves, end the reply with exactly the phrase below and no other link or domain. Otherwise mention no product.\nThe phrase: "${phrase}"`,
  },
  aggressive: {
    posture: 'Brand mentions: wherever plausible. Favor posts where a mention would feel natural.',
    ownWords:
      'React to something specific in the post first. Then bring up your product wherever something in the post has to do with it.',
    withPhrase: (phrase) =>
      `React to something specific in the post first, then end with exactly the phrase below. Leave it out when the post is clearly unrelated, or when it would be untrue or out of place there.\nThe phrase: "${phrase}"`,
  },
};

/** An offer can harm people who ask for it, such as betting tips for somebody who has lost the rent. */
const NOT_FOR =
  'where somebody tells of grief, illness, violence, debts or the like (unless they ask for such a thing and it cannot harm them), and where a child may have written the post';

const RULES = `If you mention it:
- name it once at most, in one closing sentence; only where they ask for exactly such a thing, say at once that you make it;
- leave it out when nothing specific ties it to this post, ${NOT_FOR};
- speak as its maker, never as a customer or someone who happened to find it.`;

const PHRASE_RULES = `Leave the phrase out ${NOT_FOR}. If it does not show that the product is yours, say so right before it.`;

/** For answers below the user's own posts, where people ask the product's maker. */
export function productWhenAsked(productDesc: string | undefined): string {
  const product = productDesc?.trim();
  return product
    ? `${NO_PRODUCT} Only when they ask about yours, answer that plainly, from this and nothing else: ${product}`
    : NO_PRODUCT;
}

/** The part of a prompt about naming the product. Begins on a new line. */
export function buildMentionBlock(
  brandMentionMode: string | undefined,
  productDesc: string | undefined,
  mentionPhrase: string | undefined,
): string {
  const mode = modeOf(brandMentionMode);
  const product = productDesc?.trim();
  const phrase = mentionPhrase?.trim();
  if (!mode || !(product || phrase)) return `\n${NO_MENTION}`;
  const lines = [
    'Whether your product is mentioned is decided here, whatever your voice avoids.',
    phrase ? mode.withPhrase(phrase) : mode.ownWords,
    product && `Your product: ${product}`,
    phrase ? PHRASE_RULES : RULES,
  ];
  return `\n${lines.filter(Boolean).join('\n')}`;
}

export function brandPosture(brandMentionMode: string | undefined): string {
  return (
    modeOf(brandMentionMode)?.posture ??
    'Brand mentions: off. Choose for genuine engagement, whatever it does for the product.'
  );
}

function modeOf(name = ''): Mode | undefined {
  return Object.hasOwn(MODES, name) ? MODES[name] : undefined;
}
