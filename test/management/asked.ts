// Sends a request like any program could, including one with a `Host` header that `fetch` would not allow.

import { request } from 'node:http';

interface Asking {
  port: number;
  method: string;
  path: string;
  headers?: Record<string, string>;
  body?: string;
}

export async function asked({ port, method, path, headers, body = '' }: Asking) {
  const answered = Promise.withResolvers<{ status?: number; answer: unknown }>();
  const length = { 'content-length': Buffer.byteLength(body) };
  const sent = request(
    { port, host: '127.0.0.1', method, path, headers: { ...length, ...headers } },
    async (response) => {
      let text = '';
      for await (const chunk of response) text += chunk;
      answered.resolve({ status: response.statusCode, answer: text && JSON.parse(text) });
    },
  );
  sent.on('error', answered.reject);
  sent.end(body);
  return answered.promise;
}
