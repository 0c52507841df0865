// A stand-in for the language model services in one local server: OpenAI and similar ones, Anthropic, Ollama
// and the maker's backend. It refuses what the real ones refuse, records all requests, and gives the answers
// that the test defines; the default is "Fine.". When asked to review a finished text, it answers with
// `first-reader.ts`.

import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { answerFirstReader } from './first-reader.ts';
import { PICTURE } from './picture.ts';

export interface ModelRequest {
  form: 'openai' | 'claude' | 'ollama' | 'hosted';
  path: string;
  headers: Record<string, string | undefined>;
  // biome-ignore lint/suspicious/noExplicitAny: tests read different parts of it
  body: any;
  /** The system message. */
  system: string;
  /** The text of the last user message. */
  user: string;
  /** Number of pictures in the messages. */
  images: number;
}

/** Accepts the request and never answers. */
export const SILENCE = Symbol('silence');
/** Starts an answer, then closes the connection. */
export const BREAK_OFF = Symbol('break off');

/** A text is wrapped in the response format of the provider. A status comes with its own body. */
export type ModelReply = string | { status: number; body: unknown } | typeof SILENCE | typeof BREAK_OFF;
export type Answerer = (request: ModelRequest) => ModelReply | Promise<ModelReply>;

export interface LlmDouble {
  /**
   * For `providerEndpoints`, `TARVO_PROVIDERS_URL` or `API_BASE_URL`. With "/v1", it is a custom endpoint for
   * OpenAI.
   */
  url: string;
  requests: ModelRequest[];
  /** The answer from now on. */
  answer: Answerer;
  /** False for a model that answers the questions about finished texts with `answer`, too. */
  judgesTexts: boolean;
  /** The lists of models and the backend's quota, by path. */
  pages: Record<string, ModelReply>;
  /** Requests for `pages`: path and headers. */
  visits: { path: string; headers: Record<string, string | undefined> }[];
  close(): Promise<void>;
}

export async function startLlm(answer: Answerer = () => 'Fine.'): Promise<LlmDouble> {
  const server = createServer((request, response) => {
    serve(double, request, response).catch((error) => {
      response.writeHead(500).end(String(error));
    });
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const double: LlmDouble = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests: [],
    answer,
    judgesTexts: true,
    pages: {
      '/v1/models': json({ data: [{ id: 'gpt-4o', created: 1, created_at: '2026-01-01' }] }),
      '/api/v1/models': json({ data: [{ id: 'maker/model', name: 'Model' }] }),
      '/api/tags': json({ models: [{ name: 'qwen3:14b' }] }),
      '/llm/ping': json({ ok: true, dailyCap: 200_000, usedToday: 0, model: 'stand-in' }),
    },
    visits: [],
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
  return double;
}

export function json(body: unknown, status = 200): { status: number; body: unknown } {
  return { status, body };
}

async function serve(double: LlmDouble, incoming: IncomingMessage, response: ServerResponse): Promise<void> {
  const path = incoming.url ?? '/';
  const headers = incoming.headers as ModelRequest['headers'];
  if (path === '/picture.png') return void response.end(PICTURE);
  if (incoming.method === 'GET') {
    double.visits.push({ path, headers });
    return send(response, double.pages[path.split('?')[0]] ?? json({ detail: 'Not Found' }, 404));
  }
  if (path === '/v1/images/generations') {
    return send(response, json({ data: [{ url: `${double.url}/picture.png` }] }));
  }
  if (path === '/api/generate') return send(response, json({ images: [PICTURE.toString('base64')] }));
  const form = formOf(path);
  if (!form) return send(response, json({ detail: 'Not Found' }, 404));
  const body = JSON.parse(await text(incoming));
  const request = { form, path, headers, body, ...readMessages(form, body) };
  const judged = double.judgesTexts ? answerFirstReader(request.user) : undefined;
  if (judged) return send(response, json(inForm(request, judged)));
  double.requests.push(request);
  const complaint = complaintOf(request);
  const reply = complaint
    ? json({ error: form === 'ollama' ? complaint : { message: complaint } }, 400)
    : await double.answer(request);
  send(response, typeof reply === 'string' ? json(inForm(request, marked(request.user, reply))) : reply);
}

/** The answer as an obedient model gives it: a text that is asked for between marks stands between them. */
export function marked(question: string, answer: string): string {
  const isWanted = question.includes('into <text></text>');
  return isWanted && !answer.includes('<text>') ? `<text>${answer}</text>` : answer;
}

function send(response: ServerResponse, reply: ModelReply): void {
  if (reply === SILENCE) return;
  if (reply === BREAK_OFF) {
    response.writeHead(200, { 'content-type': 'application/json', 'content-length': '1000' });
    response.write('{"choices":', () => response.destroy());
    return;
  }
  const { status, body } = reply as { status: number; body: unknown };
  response.writeHead(status, { 'content-type': 'application/json' });
  response.end(typeof body === 'string' ? body : JSON.stringify(body));
}

function formOf(path: string): ModelRequest['form'] | null {
  if (path.endsWith('/chat/completions')) return 'openai';
  if (path.endsWith('/v1/messages')) return 'claude';
  if (path === '/api/chat') return 'ollama';
  return path === '/llm/complete' ? 'hosted' : null;
}

interface Part {
  type: string;
  text?: string;
}
interface Message {
  role: string;
  content: string | Part[];
  images?: string[];
}

function readMessages(
  form: ModelRequest['form'],
  body: { messages: Message[]; system?: string },
): Pick<ModelRequest, 'system' | 'user' | 'images'> {
  const parts = (message?: Message): Part[] =>
    typeof message?.content === 'string'
      ? [{ type: 'text', text: message.content }]
      : (message?.content ?? []);
  const words = (message?: Message) =>
    parts(message)
      .map((part) => part.text ?? '')
      .join('');
  const pictures = body.messages.flatMap((message) => [
    ...parts(message).filter((part) => part.type !== 'text'),
    ...(message.images ?? []),
  ]);
  const apart = form === 'claude' || form === 'hosted';
  return {
    system: apart ? (body.system ?? '') : words(body.messages.find(({ role }) => role === 'system')),
    user: words(body.messages.findLast(({ role }) => role === 'user')),
    images: pictures.length,
  };
}

/** The error that the real service would return, or null. */
function complaintOf({ form, headers, body }: ModelRequest): string | null {
  const roles = new Set(body.messages.map((message: Message) => message.role));
  const partTypes = new Set(
    body.messages.flatMap(({ content }: Message) =>
      typeof content === 'string' ? [] : content.map((part) => part.type),
    ),
  );
  const strange = (allowed: string[]) => [...partTypes].find((type) => !allowed.includes(type as string));
  if (!roles.has('user')) return 'messages: at least one user message is required';
  if (form === 'openai') {
    if (!body.model) return 'you must provide a model parameter';
    const type = strange(['text', 'image_url']);
    return type ? `Invalid value: '${type}'. Supported values are: 'text', 'image_url'` : null;
  }
  if (form === 'ollama')
    return partTypes.size ? 'json: cannot unmarshal array into content of type string' : null;
  if (roles.has('system')) return 'messages: Unexpected role "system"';
  if (form === 'claude') {
    if (!headers['anthropic-version']) return 'anthropic-version: header is required';
    if (!body.max_tokens) return 'max_tokens: Field required';
  }
  const type = strange(['text', 'image']);
  return type ? `messages: Input tag '${type}' does not match any of the expected tags` : null;
}

function inForm({ form, body }: ModelRequest, answer: string): unknown {
  const { model } = body;
  const [read, written] = [JSON.stringify(body.messages).length >> 2, answer.length >> 2];
  if (form === 'hosted') return { text: answer };
  if (form === 'ollama') {
    const message = { role: 'assistant', content: answer };
    return { model, message, done: true, prompt_eval_count: read, eval_count: written };
  }
  if (form === 'claude') {
    const usage = { input_tokens: read, output_tokens: written };
    return {
      type: 'message',
      model,
      content: [{ type: 'text', text: answer }],
      stop_reason: 'end_turn',
      usage,
    };
  }
  return {
    object: 'chat.completion',
    model,
    choices: [{ index: 0, message: { role: 'assistant', content: answer }, finish_reason: 'stop' }],
    usage: { prompt_tokens: read, completion_tokens: written, total_tokens: read + written },
  };
}

async function text(incoming: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk);
  return Buffer.concat(chunks).toString();
}
