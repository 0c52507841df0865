const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  linux: 'X11; Linux x86_64',
};

/** Assumed until the browser has run for the first time. */
const USUAL_VERSION = '156';

/** The user agent of a desktop Chrome with this engine version on this system. */
export function chromeUserAgent(engineVersion = USUAL_VERSION): string {
  const system = SYSTEMS[process.platform] ?? 'Windows NT 10.0; Win64; x64';
  // Chrome reports only the first number of its version.
  const version = `${engineVersion.split('.')[0]}.0.0.0`;
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${version} Safari/537.36`;
}
