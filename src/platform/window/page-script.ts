// The code that runs in every page of the window before its own scripts. The functions are sent as text, so
// they cannot use anything from outside.

export interface PageObject {
  /** The name of the object on `window`. */
  name: string;
  /** The name of the binding for requests to the main process. */
  binding: string;
  /** The name of the function that receives answers and events. */
  receiver: string;
  methods: string[];
  /** Maps subscription methods to events. */
  subscriptions: Record<string, string>;
}

export function pageScript(object: PageObject): string {
  return `(() => {
    const post = globalThis[${JSON.stringify(object.binding)}];
    delete globalThis[${JSON.stringify(object.binding)}];
    if (window !== top) return;
    (${buildObject})(post, ${JSON.stringify(object)});
    (${reportResizes})(post);
    (${stayOnPage})();
  })()`;
}

type Post = (message: string) => void;
type Incoming =
  { id: number; value?: unknown; error?: string } | { id?: undefined; event: string; payload?: unknown };

function buildObject(post: Post, { name, receiver, methods, subscriptions }: PageObject): void {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, ((payload: unknown) => void)[]>();
  let last = 0;

  const object: Record<string, (argument: never) => unknown> = {};
  for (const method of methods) {
    object[method] = (payload: unknown) =>
      new Promise((resolve, reject) => {
        const message = JSON.stringify({ id: ++last, method, payload });
        waiting.set(last, { resolve, reject });
        post(message);
      });
  }
  for (const [method, event] of Object.entries(subscriptions)) {
    object[method] = (listener: (payload: unknown) => void) => {
      listeners.set(event, [...(listeners.get(event) ?? []), listener]);
    };
  }

  const receive = (text: string) => {
    const message: Incoming = JSON.parse(text);
    if (message.id === undefined) {
      for (const listener of listeners.get(message.event) ?? []) {
        try {
          listener(message.payload);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error === undefined) call?.resolve(message.value);
    else call?.reject(new Error(message.error));
  };
  Object.defineProperty(window, name, { value: Object.freeze(object), enumerable: true });
  Object.defineProperty(window, receiver, { value: receive });
}

function reportResizes(post: Post): void {
  let timer: ReturnType<typeof setTimeout>;
  addEventListener('resize', () => {
    clearTimeout(timer);
    timer = setTimeout(() => post('"resized"'), 150);
  });
}

/**
 * Prevents links, dropped files and the browser's own shortcuts from replacing the page or opening windows.
 */
function stayOnPage(): void {
  const mac = navigator.platform.startsWith('Mac');
  const editing =
    /^(a|c|v|x|z|\+|=|-|0|Backspace|Delete|Enter|Insert|Home|End|Arrow\w+|Control|Shift|Alt|Meta)$/i;
  const more = mac ? /^[hmqw]$/ : /^y$/i; // hide, minimise, quit and close; redo

  navigation.addEventListener('navigate', (event) => {
    if (!event.destination.sameDocument && event.cancelable) event.preventDefault();
  });
  window.open = () => null;

  const onLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof Element && node.localName === 'a');
    if (!link) return;
    const modified = event.ctrlKey || event.metaKey || event.shiftKey || event.altKey;
    if (event.button > 0 || modified || (link as Element).hasAttribute('target')) event.preventDefault();
  };
  addEventListener('click', onLink, true);
  addEventListener('auxclick', onLink, true);

  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      const target = event.composedPath()[0];
      // Text can be dragged into a field. A link or a file would be opened instead of the page.
      const isText = event.dataTransfer?.types.every((kind) => kind === 'text/plain' || kind === 'text/html');
      if (!event.defaultPrevented && !(isText && target instanceof Element && target.matches(':read-write')))
        event.preventDefault();
    });
  }

  // The browser's context menu contains "Reload", "Print" and "Inspect", so it only opens for text.
  addEventListener('contextmenu', (event) => {
    const target = event.composedPath()[0];
    const editable =
      target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
    if (!editable && getSelection()?.isCollapsed !== false) event.preventDefault();
  });

  addEventListener(
    'keydown',
    (event) => {
      const chord = mac ? event.metaKey : event.ctrlKey && !event.getModifierState('AltGraph');
      // On a Russian or Greek keyboard, shortcuts use the Latin letters of the same keys.
      const key = /^[ -~]+$/.test(event.key) ? event.key : String.fromCharCode(event.keyCode);
      const harmless = editing.test(key) || more.test(key);
      const browserChord = chord && (!harmless || (event.shiftKey && /^(a|c|Delete)$/i.test(key)));
      if (
        browserChord ||
        /^F(\d|10|12)$/.test(event.key) ||
        (event.altKey && !mac && /^(ArrowLeft|ArrowRight|Home)$/.test(event.key)) || // words on a Mac
        (event.shiftKey && event.key === 'Escape')
      ) {
        event.preventDefault();
      }
    },
    true,
  );
}
