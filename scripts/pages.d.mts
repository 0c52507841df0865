export function buildPages(options?: { from?: string; out?: string }): Promise<string>;
