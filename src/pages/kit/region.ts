// A region is a piece of a page that is drawn on its own, wherever it stands in the templates.

import type { ChildPart } from 'lit-html';
import { AsyncDirective } from 'lit-html/async-directive.js';
import { type DirectiveResult, directive } from 'lit-html/directive.js';

export interface Region<Keys extends unknown[]> {
  /** For use in a template: the region is drawn along with it. */
  (...keys: Keys): DirectiveResult;
  /** Draws again every place whose first keys are these; without keys, all of them. */
  draw(...keys: Partial<Keys>): void;
}

export function region<Keys extends unknown[]>(template: (...keys: Keys) => unknown): Region<Keys> {
  const places = new Set<Place>();

  class Place extends AsyncDirective {
    keys: Keys | undefined;
    part: ChildPart | undefined;

    override update(part: ChildPart, keys: Keys) {
      this.part = part;
      return this.render(...keys);
    }

    override render(...keys: Keys) {
      this.keys = keys;
      places.add(this);
      return template(...keys);
    }

    override disconnected() {
      places.delete(this);
    }

    override reconnected() {
      places.add(this);
      this.draw();
    }

    draw() {
      // `repeat` does not tell a region that it was removed, when the region itself was the item.
      if (!this.part?.parentNode) places.delete(this);
      else if (this.keys) this.setValue(template(...this.keys));
    }
  }

  const place = directive(Place) as (...keys: Keys) => DirectiveResult;
  const draw = (...keys: Partial<Keys>) => {
    for (const one of [...places]) {
      // Drawing one place may have removed the next.
      if (places.has(one) && keys.every((key, index) => one.keys?.[index] === key)) one.draw();
    }
  };
  return Object.assign((...keys: Keys) => place(...keys), { draw });
}
