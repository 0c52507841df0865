// Separates the text that a model was asked for from what it says about it. Announcements, notes and refusals
// come in every language, so they are known by their place and not by their words.

import type { ChatMessage } from '../llm/call.ts';
import type { LlmChat } from '../llm/llm.ts';

const RULE = `

Put the finished text into <text></text>: only what stands there is sent. If you cannot or will not write it, leave it empty.`;

/**
 * The same model, whose answers are nothing but the text. Empty when it declines, and when it does not mark the
 * text even if it is asked again.
 */
export function textOnly(chat: LlmChat): LlmChat {
  return async (messages, config, options) => {
    const asked = withRule(messages);
    const answer = await chat(asked, config, options);
    const text = markedText(answer);
    if (text !== undefined) return text;
    // Providers refuse empty messages, so an empty answer is left out of the second question.
    const again: ChatMessage[] = answer.trim()
      ? [
          ...asked,
          { role: 'assistant', content: answer },
          { role: 'user', content: `There is no <text> in your answer.${RULE}` },
        ]
      : asked;
    return markedText(await chat(again, config, options)) ?? '';
  };
}

function withRule(messages: ChatMessage[]): ChatMessage[] {
  return messages.map(({ role, content, ...more }, place) => {
    if (role === 'assistant') return { role, content: `<text>${content}</text>`, ...more };
    if (place < messages.length - 1) return { role, content, ...more };
    if (typeof content === 'string') return { role, content: content + RULE, ...more };
    const parts = content.map((part) => (part.type === 'text' ? { ...part, text: part.text + RULE } : part));
    return { role, content: parts, ...more };
  });
}

/**
 * The last text between the marks, since models think aloud before it; undefined when there is none. In backticks
 * a mark is code that the text is about.
 */
function markedText(answer: string): string | undefined {
  // Several versions of a text, with a line of signs between them, may have marks of their own.
  const joined = answer.replace(/<\/text>(\s*@[@-]+\s*)<text>/gi, '$1');
  const [, ...texts] = joined.split(/(?<!`)<text>/i);
  return texts
    .at(-1)
    ?.replace(/(?<!`)<\/text>[\s\S]*$/i, '')
    .trim();
}
