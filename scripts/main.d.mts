/**
 * Gives TypeScript callers the type of the bundling function, which resolves to the path of the
 * entry file.
 */
export function buildMain(): Promise<string>;
