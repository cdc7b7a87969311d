import type { JsonRecord } from '#shared/checks.ts';

export type Answer = (request: {
  readonly method: string;
  readonly path: string;
  readonly body: JsonRecord;
  readonly login: string;
}) => unknown;

/** Plays the blog: what `answer` returns is the reply, what it throws a lost one. */
export const play =
  (answer: Answer): typeof fetch =>
  async (address, options) => {
    const path = new URL(String(address)).pathname.replace('/notes/wp-json/wp/v2/', '');
    const body = options?.body ? JSON.parse(String(options.body)) : {};
    const login = new Headers(options?.headers).get('authorization') ?? '';
    const reply = await answer({ method: options?.method ?? 'GET', path, body, login });
    return reply instanceof Response ? reply : Response.json(reply);
  };

/** A blog that keeps its posts, and writes a text anew as WordPress does for an author, who sees only what is theirs. */
export function createBlog(): { posts: JsonRecord[]; answer: Answer } {
  const posts: JsonRecord[] = [];
  const answer: Answer = ({ method, path, body, login }) => {
    if (method === 'POST') {
      const { title, content, status } = body;
      posts.push({
        id: posts.length + 1,
        status,
        link: 'https://blog.test/notes/1',
        login,
        title: { raw: title },
        content: { raw: String(content).replace(';"', '"') },
      });
      return posts.at(-1);
    }
    const own = posts.filter((post) => post.login === login);
    return path === 'posts' ? own : own.find(({ id }) => path === `posts/${id}`);
  };
  return { posts, answer };
}
