// A region is a part of a page that can be drawn separately. It can be used in several templates.

import type { ChildPart } from 'lit-html';
import { AsyncDirective } from 'lit-html/async-directive.js';
import { type DirectiveResult, directive } from 'lit-html/directive.js';

export interface Region<Keys extends unknown[]> {
  /** For use in a template. The region is drawn together with the template. */
  (...keys: Keys): DirectiveResult;
  /** Draws the region again in all places whose keys begin with these. Without keys, in all places. */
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
      // If the region itself was an item of `repeat`, lit does not tell it that it was removed.
      if (!this.part?.parentNode) places.delete(this);
      else if (this.keys) this.setValue(template(...this.keys));
    }
  }

  const place = directive(Place) as (...keys: Keys) => DirectiveResult;
  const draw = (...keys: Partial<Keys>) => {
    for (const one of [...places]) {
      // Drawing one place may have removed the next one.
      if (places.has(one) && keys.every((key, index) => one.keys?.[index] === key)) one.draw();
    }
  };
  return Object.assign((...keys: Keys) => place(...keys), { draw });
}
