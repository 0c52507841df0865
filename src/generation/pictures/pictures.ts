// Pictures for posts, drawn by OpenAI or by a model on this computer. Nothing here throws, since a post can
// do without a picture.

import { rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CommonConfig, LinkedinPostConfig } from '../../shared/shared.ts';
import { bearer, exchange } from '../http.ts';
import { parseJson } from '../json.ts';
import { providerEndpoints } from '../llm/endpoints.ts';

const SERVICE_MS = 60_000;
const OWN_COMPUTER_MS = 120_000;

export type PictureConfig = Pick<CommonConfig, 'provider' | 'apiKey'> &
  Partial<Pick<LinkedinPostConfig, 'imageProvider' | 'ollamaImageModel'>>;

/** Keys of other companies, which OpenAI would reject. */
const FOREIGN_KEY = /^(sk-ant-|sk-or-|AIza)/;

/** Draws a picture. Returns the path of a PNG file, which the caller deletes; undefined without one. */
export async function drawPicture(topic: string, config: PictureConfig): Promise<string | undefined> {
  const prompt = `Professional LinkedIn post illustration: ${topic}. Clean, modern, business style, no text overlay.`;
  try {
    const picture = await draw(prompt, config);
    return picture && keep(picture);
  } catch (error) {
    console.warn(`[pictures] ${(error as Error).message}`);
    return undefined;
  }
}

function draw(prompt: string, config: PictureConfig): Promise<Buffer | undefined> {
  const { imageProvider, provider, apiKey, ollamaImageModel: model } = config;
  const chosen = /^(ollama|openai)-img$/.exec(imageProvider ?? '')?.[1] ?? provider;
  if (chosen === 'claude') {
    console.log('linkedin-post: Claude cannot generate images — posting text-only');
  }
  if (chosen === 'openai' && apiKey && !FOREIGN_KEY.test(apiKey)) return drawAtOpenAi(prompt, apiKey);
  if (chosen === 'ollama' && model) return drawAtHome(prompt, model);
  return Promise.resolve(undefined);
}

async function drawAtOpenAi(prompt: string, apiKey: string): Promise<Buffer | undefined> {
  const service = `${providerEndpoints().openai}/images/generations`;
  const { text } = await exchange(service, {
    headers: bearer(apiKey),
    body: { model: 'dall-e-3', prompt, n: 1, size: '1024x1024', response_format: 'url' },
    timeoutMs: SERVICE_MS,
  });
  const answer = parseJson(text) as { data?: { url?: string }[] } | undefined;
  const url = URL.parse(answer?.data?.[0]?.url ?? '');
  if (!url || (url.protocol !== 'https:' && url.origin !== new URL(service).origin)) return undefined;
  const response = await fetch(url, { signal: AbortSignal.timeout(SERVICE_MS) });
  return response.ok ? Buffer.from(await response.arrayBuffer()) : undefined;
}

async function drawAtHome(prompt: string, model: string): Promise<Buffer | undefined> {
  const { text } = await exchange(`${providerEndpoints().ollama}/api/generate`, {
    headers: {},
    body: { model, prompt, stream: false },
    timeoutMs: OWN_COMPUTER_MS,
  });
  const answer = parseJson(text) as { images?: string[] } | undefined;
  const data = answer?.images?.[0];
  return data ? Buffer.from(data, 'base64') : undefined;
}

function keep(picture: Buffer): string | undefined {
  if (picture.length === 0) return undefined;
  const file = join(tmpdir(), `li-post-${Date.now()}.png`);
  try {
    // With `wx`, an existing file is never overwritten.
    writeFileSync(file, picture, { flag: 'wx', mode: 0o600 });
    return file;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') rmSync(file, { force: true });
    throw error;
  }
}
