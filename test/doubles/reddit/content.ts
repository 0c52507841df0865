// The content of the stand-in: posts, comments and people. Threads are given in this text format:
//
//   ## How did you find your first customers?
//   r/SaaS by mila_kw, 5h ago, 148 points, Question
//
//   The post's text.
//
//   - otto_ships, 4h ago, 86 points: An answer.
//     - mila_kw, 3h ago, 21 points: An answer to the answer.

export interface Post {
  id: string;
  subreddit: string;
  author: string;
  title: string;
  text: string;
  created: number;
  score: number;
  flair?: string;
  /** The name of a drawing. */
  picture?: string;
  marks: Mark[];
  /** What the site tells the author of a post that others cannot see. */
  notice?: string;
  comments: Comment[];
  /** The default order of the comments. */
  sort: Sort;
}

export interface Comment {
  id: string;
  author: string;
  text: string;
  created: number;
  score: number;
  /** The comment that it answers; undefined for an answer to the post. */
  parent?: string;
}

export interface Person {
  /** The site's own id of the account. */
  id: string;
  name: string;
  cakeDay: number;
  postKarma: number;
  commentKarma: number;
  bio?: string;
  /** The address of their web site. */
  website?: string;
  /** Why the profile does not exist: the key of a notice in `pages.ts`. */
  gone?: 'unknown' | 'banned' | 'suspended' | 'deleted';
}

const MARKS = ['nsfw', 'locked', 'archived', 'stickied'] as const;
export type Mark = (typeof MARKS)[number];
export type Sort = 'best' | 'new' | 'old';

const UNITS: Record<string, number> = { m: 60_000, h: 3_600_000, d: 86_400_000 };
const HEAD = /^r\/(\S+) by (\S+), (\d+)([mhd]) ago, (-?\d+) points?(?:, (.*))?$/;
const COMMENT = /^( *)- (\S+), (\d+)([mhd]) ago, (-?\d+) points?: (.*)$/;

export function readThreads(text: string, newId: () => string): Post[] {
  const now = Date.now();
  const ago = (count: string, unit: string) => now - Number(count) * UNITS[unit];
  return text
    .split(/^## /m)
    .slice(1)
    .map((thread) => {
      const [title, headline, ...lines] = thread.split('\n');
      const head = HEAD.exec(headline.trim());
      if (!head) throw new Error(`Who wrote "${title}", where and when?`);
      const [, subreddit, author, count, unit, score, more = ''] = head;
      const words = more.split(', ').filter(Boolean);
      const isMark = (word: string): word is Mark => MARKS.includes(word as Mark);
      const picture = words.find((word) => word.startsWith('picture '))?.slice(8);
      const first = lines.findIndex((line) => COMMENT.test(line));
      const body = first < 0 ? lines : lines.slice(0, first);

      const branch: string[] = [];
      const comments = lines.flatMap((line): Comment[] => {
        const [whole, indent, writer, writtenCount, writtenUnit, points, words] = COMMENT.exec(line) ?? [];
        if (whole === undefined) return [];
        const depth = indent.length / 2;
        const id = newId();
        branch.splice(depth, branch.length, id);
        const created = ago(writtenCount, writtenUnit);
        return [
          { id, author: writer, text: words, created, score: Number(points), parent: branch[depth - 1] },
        ];
      });
      return {
        id: newId(),
        subreddit,
        author,
        title: title.trim(),
        text: body.join('\n').trim(),
        created: ago(count, unit),
        score: Number(score),
        picture,
        comments,
        sort: 'best',
        flair: words.find((word) => !isMark(word) && !word.startsWith('picture ')),
        marks: words.filter(isMark),
      };
    });
}

/** The comments below a comment, or below the post. */
export function answers({ comments, sort }: Post, parent?: string, order: Sort = sort): Comment[] {
  const orders: Record<Sort, (one: Comment, other: Comment) => number> = {
    best: (one, other) => other.score - one.score,
    new: (one, other) => other.created - one.created,
    old: (one, other) => one.created - other.created,
  };
  const there = comments.filter((comment) => comment.parent === parent);
  // If two comments have the same time, the one that was added later is newer.
  return (order === 'new' ? there.reverse() : there).sort(orders[order]);
}

/** Posts that contain every word. Words in double quotes must be next to each other. */
export function search(posts: Post[], query: string): Post[] {
  const phrases = [...query.toLowerCase().matchAll(/"([^"]+)"|([^\s"]+)/g)].map(
    ([, all, word]) => all ?? word,
  );
  return posts.filter(({ title, text }) => {
    const words = `${title} ${text}`.toLowerCase();
    return phrases.length > 0 && phrases.every((phrase) => words.includes(phrase));
  });
}

export function postUrl({ subreddit, id, title }: Post): string {
  const slug = title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .slice(0, 50);
  return `/r/${subreddit}/comments/${id}/${slug.replace(/^_|_$/g, '')}/`;
}

/** The link that the site offers for sharing a post. */
export const shareUrl = ({ subreddit, id }: Post) => `/r/${subreddit}/s/${id}Share`;

/** The site's own id of an account, which never changes. */
export const accountId = (name: string) => `t2_${Buffer.from(name.toLowerCase()).toString('hex')}`;

/** A person whose account has existed for a while. */
export function regular(name: string): Person {
  const seed = [...name].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 9973, 7);
  return {
    id: accountId(name),
    name,
    cakeDay: Date.now() - (400 + (seed % 2500)) * UNITS.d,
    postKarma: 40 + (seed % 900),
    commentKarma: 300 + ((seed * 7) % 8000),
  };
}
