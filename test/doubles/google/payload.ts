// A mail in the form of the Gmail API: its headers, and the parts with their texts.

interface Part {
  mimeType: string;
  filename: string;
  headers: { name: string; value: string }[];
  body: { size: number; data?: string; attachmentId?: string };
  parts?: Part[];
}

export function payloadOf(message: string, full: boolean): Part {
  const [head, ...rest] = message.split('\r\n\r\n');
  const text = rest.join('\r\n\r\n');
  const headers = head
    .replace(/\r\n[ \t]+/g, ' ')
    .split('\r\n')
    .filter(Boolean)
    .map((line) => ({
      name: line.slice(0, line.indexOf(':')),
      value: line.slice(line.indexOf(':') + 1).trim(),
    }));
  const headerOf = (wanted: string) => headers.find(({ name }) => name.toLowerCase() === wanted)?.value ?? '';
  const type = headerOf('content-type');
  const part: Part = {
    mimeType: type.split(';')[0] || 'text/plain',
    filename: /filename="?([^";]+)/.exec(headerOf('content-disposition'))?.[1] ?? '',
    headers,
    body: { size: text.length },
  };
  if (!full) return part;
  const boundary = /boundary="?([^";]+)/.exec(type)?.[1];
  if (boundary) {
    const sections = text.split(`--${boundary}`).slice(1, -1);
    part.parts = sections.map((section) => payloadOf(section.replace(/^\r\n/, ''), full));
  } else if (part.mimeType === 'message/rfc822') part.parts = [payloadOf(text, full)];
  else {
    const data = Buffer.from(text).toString('base64url');
    // The text serves as the id of the attachment, with which it can be fetched.
    if (part.mimeType === 'message/delivery-status') part.body.attachmentId = data;
    else part.body.data = data;
  }
  return part;
}
