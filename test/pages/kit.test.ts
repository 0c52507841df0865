/*
 * Checks the behaviour of the shared interface elements, such as dialogs, menus, notices and
 * tooltips, on a sample page in a real browser. Every test starts with a newly loaded page, and
 * scripts reach the kit and the sample's own state through global names such as `kit` and `state`.
 * The way of clicking matters: `sample.page.click` and `sample.page.mouse` use the real pointer,
 * while `sample.click` runs a click in the page without moving it. Keys are sent to whatever has
 * the focus, so the order of steps within a test is part of what it checks.
 */
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { launchPages, type OpenPage } from './harness.ts';

/**
 * Builds the pages from this folder instead of those of the application.
 */
const pages = await launchPages('test/pages/samples');
afterAll(() => pages.close());

let sample: OpenPage;
beforeEach(async () => {
  sample = await pages.open('kit');
});
afterEach(() => sample.close());

/**
 * Gives an empty string for an element without an id, so such elements cannot be told apart by it.
 */
const focused = () => sample.page.evaluate(() => document.activeElement?.id);

/** Runs code in the page, where the sample has stored the kit and its own state. */
const inPage = <T>(script: string): Promise<T> => sample.page.evaluate(script) as Promise<T>;

/** Presses the mouse at one place, and releases it at another. */
async function drag(from: string, to: { x: number; y: number }) {
  // `hover` moves the pointer to the element, so the button goes down there and not where the
  // pointer was before.
  await sample.page.hover(from);
  await sample.page.mouse.down();
  await sample.page.mouse.move(to.x, to.y);
  await sample.page.mouse.up();
}

test('a region is drawn alone, together with the regions inside it, and no longer after it has left the page', async () => {
  // Empties the log of drawn regions, runs the script and returns what was drawn, in order.
  // `row.draw('b')` gives 'b', and `list.draw()` gives 'list a b' because the rows lie inside the
  // list.
  const drawn = (script: string) =>
    inPage(`(() => { state.drawn.length = 0; ${script}; return state.drawn.join(' '); })()`);
  expect(await drawn(`state.note = '<b>new</b>'; row.draw('b')`)).toBe('b');
  // The tags must appear as text. Inserted as markup, the row would read "b new".
  expect(await inPage(`document.querySelector('#rows').innerText.trim()`)).toBe('a\nb <b>new</b>');
  expect(await drawn('row.draw()')).toBe('a b');
  expect(await drawn('list.draw()')).toBe('list a b');
  await inPage(`document.querySelector('#rows').closest('.card').id = 'last'`);
  // The script still holds `row` and `list` after their page was replaced. Drawing them must then
  // do nothing, hence the empty log.
  expect(await drawn(`kit.startPage('gone'); row.draw(); list.draw()`)).toBe('');
});

describe('a dialog', () => {
  // Whether Escape, a click outside or the close button closes it, without changes and after something was
  // typed.
  test.each([
    { kind: 'plain', clean: { escape: true, beside: true, cross: true }, typed: 'closes' },
    { kind: 'guarded', clean: { escape: true, beside: true, cross: true }, typed: 'asks' },
    { kind: 'sticky', clean: { escape: true, beside: false, cross: true }, typed: 'closes' },
    { kind: 'choose', clean: { escape: false, beside: false, cross: null }, typed: 'closes' },
  ])('$kind closes by its own rules', async ({ kind, clean, typed }) => {
    const ways = {
      escape: () => sample.page.keyboard.press('Escape'),
      // The point lies near the top left corner of the window, outside the dialog.
      beside: () => sample.page.mouse.click(5, 5),
      cross: () => sample.click('#form-modal .modal-close-btn'),
    };
    for (const way of ['escape', 'beside', 'cross'] as const) {
      // null means that this kind has no close button at all, so its absence is checked instead.
      if (clean[way] === null) {
        expect(await sample.has('.modal-close-btn')).toBe(false);
        continue;
      }
      // A way that does not close the dialog leaves it open for the next one. Opening it again is
      // needed only after it was closed.
      if (!(await sample.has('#form-modal'))) await sample.click(`#open-${kind}`);
      await ways[way]();
      // Looks at once, without waiting, so closing has to take effect right away. `way` names the
      // failing case in the message.
      expect(await sample.has('#form-modal'), way).toBe(!clean[way]);
    }
    if (!(await sample.has('#form-modal'))) await sample.click(`#open-${kind}`);
    await sample.page.type('#form-name', 'Maya');
    // For a kind without a close button nothing is tried after typing, and the check below then
    // just finds no question.
    if (clean.cross) await ways.cross();
    expect(await sample.has('.question')).toBe(typed === 'asks');
  });

  test('keeps typed input until the user agrees to lose it', async () => {
    await sample.click('#open-guarded');
    await sample.page.type('#form-name', 'Maya');
    await sample.page.keyboard.press('Escape');
    await sample.reads('.question .modal-body', 'Discard your unsaved changes?');
    // With two layers open, Escape belongs to the upper one: it answers the question with no and
    // must leave the form, its text and its focus alone.
    await sample.page.keyboard.press('Escape');
    await sample.gone('.question');
    expect(await sample.value('#form-name')).toBe('Maya');
    expect(await focused()).toBe('form-name');

    await sample.page.mouse.click(5, 5);
    await (await sample.page.waitForSelector('.question .danger'))?.click();
    await sample.gone('#form-modal');
    await sample.click('#open-guarded');
    // Discarded input must not count as a change any more, so the reopened dialog closes without a
    // question.
    await sample.page.keyboard.press('Escape');
    expect(await sample.has('#form-modal')).toBe(false);
  });

  test('stays open when text is selected and the mouse is released outside', async () => {
    await sample.click('#open-plain');
    // When a press and its release hit different elements, the browser sends the click to an
    // ancestor they share. That can be the dialog's background, although the user only wanted to
    // select text.
    await drag('#form-name', { x: 5, y: 5 });
    expect(await sample.has('#form-modal')).toBe(true);
  });

  test('stays open when Escape ends the input of a composed character', async () => {
    await sample.click('#open-plain');
    await sample.page.focus('#form-name');
    // `keyboard` cannot start a composition, so the DevTools protocol is used directly. The Escape
    // that follows belongs to the input method and must not reach the dialog as a wish to close
    // it.
    const client = await sample.page.createCDPSession();
    await client.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 });
    await sample.page.keyboard.press('Escape');
    expect(await sample.has('#form-modal')).toBe(true);
  });

  test('shows the field that has the focus, also below a long text', async () => {
    // The braces keep `body` local to this script. The paragraph is taller than the window, so the
    // field starts out of sight and has to be scrolled to.
    await inPage(`{
      const body = document.createElement('div');
      body.innerHTML = '<p style="height: 3000px">Long</p><input id="below" autofocus>';
      kit.openModal({ id: 'long', title: 'Long', body: () => body });
    }`);
    expect(await focused()).toBe('below');
    // `below` is the global name that browsers give to an element with this id. Having the focus
    // is not enough: `elementFromPoint` returns something else if the field is outside the window
    // or covered.
    const isInSight = `(() => {
      const { left, top } = below.getBoundingClientRect();
      return document.elementFromPoint(left + 5, top + 5) === below;
    })()`;
    expect(await inPage(isInSight)).toBe(true);
  });

  test('shows the beginning of a long message, although its button has the focus', async () => {
    // `void` drops the promise of the dialog. Otherwise `evaluate` would wait for an answer that
    // nobody gives.
    await inPage(`void kit.alertDialog('Long\\n'.repeat(200))`);
    expect(await inPage('document.activeElement.textContent')).toBe('OK');
    // Focusing a button at the end normally scrolls to it, which would hide the beginning of the
    // message.
    expect(await inPage(`document.querySelector('.modal').scrollTop`)).toBe(0);
  });

  test('keeps the focus inside and returns it afterwards, also with a second dialog on top', async () => {
    // The dialog is opened from a focused button, so there is a definite place to which the focus
    // must return.
    await sample.page.focus('#open-plain');
    await sample.page.keyboard.press('Enter');
    const round: (string | undefined)[] = [];
    for (let stop = 0; stop < 6; stop++) {
      await sample.page.keyboard.press('Tab');
      round.push(await focused());
    }
    // The empty strings are stops without an id. No button of the page behind, such as
    // `open-plain`, may turn up in the list, and going back one step from the last stop leads to
    // `form-save`.
    expect(round).toEqual(['', 'form-name', 'open-second', '', 'form-save', '']);
    await sample.page.keyboard.down('Shift');
    await sample.page.keyboard.press('Tab');
    await sample.page.keyboard.up('Shift');
    expect(await focused()).toBe('form-save');

    await sample.page.focus('#open-second');
    await sample.page.keyboard.press('Enter');
    // The overlays are listed from the lowest to the topmost. The two Escapes below close them in
    // the opposite order, and each time the focus goes back to the button that had opened the
    // dialog.
    expect(await inPage('kit.openOverlays().map(({id}) => id).join()')).toBe('form-modal,second-modal');
    await sample.page.keyboard.press('Escape');
    expect(await sample.has('#form-modal')).toBe(true);
    expect(await focused()).toBe('open-second');
    await sample.page.keyboard.press('Escape');
    expect(await focused()).toBe('open-plain');
  });
});

test('the second click of a double click counts only if it hits the same thing as the first', async () => {
  const twice = (selector: string) => sample.page.click(selector, { count: 2 });
  await twice('[aria-label="Remove a"]');
  // Once "a" is removed, the next row can move under the pointer. The second click must not remove
  // that one as well.
  expect(await inPage('state.left.join()')).toBe('b,c');
  // The same button starts and stops. If the second click counted, the run would be over again;
  // the single click at the end of the test does stop it, from 1 to 0.
  await twice('#start-stop');
  expect(await inPage('state.runs')).toBe(1);
  // The second click does not hit the background either, which would close the dialog at once.
  await twice('#open-plain');
  expect(await sample.has('#form-modal')).toBe(true);
  expect(
    await inPage(`document.activeElement.closest('#form-modal') !== null`),
    'it keeps the keyboard',
  ).toBe(true);
  // The dialog would cover the next buttons, which are clicked with the real pointer.
  await sample.page.keyboard.press('Escape');

  await twice('#count-up');
  expect(await inPage('state.count')).toBe(5);
  await sample.page.click('#start-stop');
  expect(await inPage('state.runs')).toBe(0);
});

test('a slow second click does not hit what a closed dialog has uncovered, nor close the dialog that it opened', async () => {
  // Both clicks are sent by one script, since on a busy machine they could be too far apart.
  const clickTwice = (selector: string) =>
    sample.page.evaluate((wanted) => {
      const button = document.querySelector(wanted) as Element;
      // A smooth scroll would still be moving when the position is measured below.
      button.scrollIntoView({ block: 'center', behavior: 'instant' });
      const { x, y, width, height } = button.getBoundingClientRect();
      const [clientX, clientY] = [x + width / 2, y + height / 2];
      for (const type of ['pointerdown', 'mousedown', 'click', 'pointerdown', 'mousedown', 'click']) {
        // Looked up again before each event, because the first click may open or close something.
        // The remaining events then go to whatever is at that place, as they would with a real
        // pointer.
        const target = document.elementFromPoint(clientX, clientY);
        // With `detail: 1` both clicks look like separate single clicks, so the page cannot
        // recognise the second by the browser's click count.
        target?.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX, clientY, detail: 1 }));
      }
    }, selector);
  await clickTwice('#open-plain');
  expect(await sample.has('#form-modal')).toBe(true);
  // Puts a button over the whole window but beneath the dialog, so whatever a closing dialog
  // uncovers is this button. A click on it would be visible in the title.
  await inPage(`(() => {
    const below = Object.assign(document.createElement('button'), { id: 'below', style: 'position:fixed;inset:0' });
    below.onclick = () => { document.title = 'hit'; };
    document.title = '';
    document.getElementById('page').append(below);
  })()`);
  await clickTwice('#form-modal .modal-close-btn');
  expect(await sample.has('#form-modal')).toBe(false);
  expect(await sample.page.title()).toBe('');
  await inPage(`document.getElementById('below').remove()`);
});

test('a question waits for its answer, and Escape means no', async () => {
  // Each case has the button to press and the title that the sample sets from the answer; null
  // stands for Escape.
  for (const [answer, title] of [
    ['.danger', 'true'],
    ['.button:not(.danger)', 'false'],
    [null, 'false'],
  ]) {
    // Two cases in a row end with 'false', so a title left from the previous round would pass for
    // an answer.
    await inPage(`document.title = ''`);
    await sample.click('#open-confirm');
    // While the question is open, no answer may have arrived, not even a preliminary no.
    expect(await sample.page.title()).toBe('');
    const text = await sample.page.$eval('.question p', (question) => question.textContent);
    // Looks in the accessibility tree, so the dialog must be announced with the question itself as
    // its name.
    await sample.page.waitForSelector(`::-p-aria([name="${text}"][role="alertdialog"])`);
    if (answer) await sample.click(`.question ${answer}`);
    else await sample.page.keyboard.press('Escape');
    // The answer reaches the sample with a delay, so the title cannot be read directly after the
    // click.
    await sample.page.waitForFunction((wanted) => document.title === wanted, {}, title);
  }
});

describe('a menu', () => {
  const item = () => sample.page.evaluate(() => document.activeElement?.textContent?.trim());

  test('can be used with the keyboard, which skips disabled items', async () => {
    await sample.page.focus('#open-menu');
    await sample.page.keyboard.press('Enter');
    // Opened with the keyboard, the menu already has the focus on its first item, so the list
    // starts before any arrow key.
    const walked = [await item()];
    for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp'] as const) {
      await sample.page.keyboard.press(key);
      walked.push(await item());
    }
    // The second "down" goes from the last item to the first, and "up" goes from the first to the
    // last, so the menu wraps in both directions.
    expect(walked).toEqual(['Edit with AI', 'Delete', 'Edit with AI', 'Delete']);
    await sample.page.keyboard.press('Escape');
    expect(await sample.has('.menu')).toBe(false);
    expect(await focused()).toBe('open-menu');

    // After opening the menu with the mouse, no item has the focus, so "up" selects the last one.
    await sample.click('#open-menu');
    await sample.page.keyboard.press('ArrowUp');
    expect(await item()).toBe('Delete');
    await sample.page.keyboard.press('Enter');
    expect(await sample.page.title()).toBe('deleted');
    expect(await sample.has('.menu')).toBe(false);
  });

  test('stays next to its button while the page grows above it', async () => {
    const place = () => sample.page.$eval('#open-menu', (button) => button.getBoundingClientRect().top);
    await sample.page.$eval('#open-menu', (button) => button.scrollIntoView({ block: 'center' }));
    await sample.click('#open-menu');
    const before = await place();
    // Browsers normally compensate for growth above the visible part by scrolling. Without turning
    // this off, the button might not move at all and the test would prove nothing.
    await inPage(`document.querySelector('.sample').style.overflowAnchor = 'none'`);
    await inPage(`document.querySelector('#open-menu').closest('section').style.paddingTop = '57px'`);
    // The new padding replaces the section's former one, so the button may move by less than 57
    // pixels. More than 40 is enough to know that it has moved.
    await vi.waitUntil(async () => (await place()) > before + 40, { timeout: 280_000 });
    await sample.page.waitForFunction(() => {
      const [button, menu] = ['#open-menu', '.menu'].map((one) => document.querySelector(one));
      const [at, shown] = [button, menu].map((one) => one?.getBoundingClientRect());
      // The menu sits 4 pixels below its button or 4 above it. With the button's lower edge at
      // 300, for example, the menu must begin at exactly 304.
      return at && shown && (shown.top === at.bottom + 4 || shown.bottom === at.top - 4);
    });
  });

  test('closes after a click outside, and a dialog that it opened returns the focus to it', async () => {
    await sample.click('#open-menu');
    expect(await sample.page.$eval('#open-menu', (button) => button.ariaExpanded)).toBe('true');
    await sample.page.mouse.click(5, 5);
    expect(await sample.has('.menu')).toBe(false);
    await sample.click('#open-menu');
    // The menu item that had opened the dialog no longer exists when the dialog closes, so the
    // focus has to go to the button of the menu instead.
    await sample.click('.menu [role=menuitem]');
    expect(await sample.has('.menu')).toBe(false);
    await sample.page.keyboard.press('Escape');
    expect(await focused()).toBe('open-menu');
  });

  test('closes when the user scrolls, but not when the page scrolls automatically', async () => {
    await sample.page.$eval('#open-menu', (button) => button.scrollIntoView({ block: 'center' }));
    await sample.click('#open-menu');
    // Scrolling by script causes the same scroll event as a user does, but without any input
    // before it.
    await inPage(`document.querySelector('.sample').scrollBy(0, -40)`);
    // Scroll events are delivered with the next frame. After two frames the menu would have
    // reacted, so finding it still open means something.
    await inPage('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
    expect(await sample.has('.menu')).toBe(true);
    // The wheel acts on what is under the pointer, which therefore has to be over the page first.
    await sample.page.mouse.move(5, 300);
    await sample.page.mouse.wheel({ deltaY: 40 });
    await sample.gone('.menu');
  });
});

test('a key that is held down answers no question, and Enter never deletes anything', async () => {
  const { keyboard } = sample.page;
  // Pressing a key again without releasing it counts as automatic repetition, like a key that is
  // held down.
  const hold = () => keyboard.down('Enter');
  await sample.page.focus('#open-menu');
  await hold();
  // The first press opened the menu and put the focus on an item. The repetition must not choose
  // that item.
  await hold();
  expect(await sample.has('.menu')).toBe(true);
  await keyboard.up('Enter');
  await keyboard.press('Escape');

  await inPage(`document.title = ''`);
  await sample.page.focus('#open-confirm');
  await hold();
  await sample.page.waitForSelector('.question');
  // This time the held key has opened a question, and the repetition must not answer it either.
  await hold();
  expect(await sample.has('.question')).toBe(true);
  await keyboard.up('Enter');
  // A new press does answer, and the result is 'false': Enter lands on the harmless button, not on
  // the one that deletes.
  await keyboard.press('Enter');
  await sample.page.waitForFunction(() => document.title === 'false');
});

test('screen readers know the place of notices before there is one', async () => {
  // Screen readers generally announce changes within a live region they already know. A region
  // that is added together with its first text may stay silent.
  expect(await sample.page.$eval('[role=status].toasts', (place) => place.childElementCount)).toBe(0);
});

test('a second notice stays for its full time', async () => {
  // The first notice would end after 20 ms, and the text is read after 60 ms. If the timer of the
  // first also removed the second, nothing would be left. The tags must again appear as plain
  // text.
  const text = await inPage(`new Promise((resolve) => {
    kit.showSimpleToast('first', 20);
    kit.showSimpleToast('<i>second</i>', 60_000);
    setTimeout(() => resolve(document.querySelector('.toasts').textContent), 60);
  })`);
  expect(text).toBe('<i>second</i>');
});

test('a button that is working cannot be pressed twice, and is enabled again in any case', async () => {
  let finish = () => {};
  // The request stays open until `finish` is called, which gives time to look at the working
  // state.
  sample.answers.openDataDir = () =>
    new Promise((resolve) => {
      // The answer is a failure on purpose, since the button must be enabled again after an error
      // too.
      finish = () => resolve({ ok: false, error: 'No file manager.' });
    });
  // The handle is kept because the button's text changes while it is working.
  const button = await sample.page.$('.button::-p-text(Work)');
  await button?.click();
  // Besides showing that the request was made, this makes sure that `finish` has been set to the
  // function that ends it.
  await sample.called('openDataDir');
  expect(await button?.evaluate((it) => [it.textContent, (it as HTMLButtonElement).disabled])).toEqual([
    'Working…',
    true,
  ]);
  // A click by script has no effect on a disabled button, so the count at the end must stay at 1.
  await button?.evaluate((it) => (it as HTMLButtonElement).click());
  finish();
  await sample.page.waitForSelector('.button:enabled::-p-text(Work)');
  expect(sample.count('openDataDir')).toBe(1);
});

test('tabs are selected with the arrow keys', async () => {
  await sample.page.focus('.segments [aria-selected=true]');
  await sample.page.keyboard.press('ArrowRight');
  // The number belongs to the tab and follows its label without a space in the text content.
  await sample.reads('.segments [aria-selected=true]', 'Human in loop2');
  await sample.page.keyboard.press('ArrowRight');
  await sample.reads('.segments [aria-selected=true]', 'All4');
  // The focus must move along with the selection, or the next arrow key would start from the wrong
  // tab.
  expect(await item()).toBe('All4');

  function item() {
    return sample.page.evaluate(() => document.activeElement?.textContent?.trim());
  }
});

test('a tooltip appears for the pointer and for the keyboard', async () => {
  await sample.page.hover('[data-tip=trash]');
  await sample.page.waitForSelector('.tip:popover-open');
  await sample.reads('.tip', 'trash');
  // The pointer has to leave first, so that the tooltip seen later can only come from the
  // keyboard.
  await sample.page.mouse.move(5, 5);
  await sample.gone('.tip');
  await sample.page.focus('#open-menu');
  // Going back one stop and forward again makes the focus arrive by a key press. Focus set by a
  // script alone is not the same as a user reaching the button with the keyboard.
  await sample.page.keyboard.down('Shift');
  await sample.page.keyboard.press('Tab');
  await sample.page.keyboard.up('Shift');
  await sample.page.keyboard.press('Tab');
  await sample.reads('.tip:popover-open', 'More actions');
});

test('of a long Arabic name the beginning is shown, on the left like other names', async () => {
  // The first name is too long for the 100 pixels it gets below, the second is short. Arabic runs
  // from right to left, so the beginning of a name is its right end.
  await inPage(`document.querySelector('.sample').insertAdjacentHTML('afterbegin',
    '<p id="names"><span class="cut">مكتب القاهرة للتصميم والطباعة</span><span class="cut">متجر</span></p>')`);
  // Measures two distances: from the right edge of the long name's box to its first character, and
  // from the left edge of the short name's box to its text. Zero for both means that the beginning
  // is visible and that the short name stands on the left.
  const places = await inPage<number[]>(`(() => {
    const [long, short] = document.querySelectorAll('#names > .cut');
    for (const name of [long, short]) Object.assign(name.style, { display: 'block', width: '100px' });
    const first = new Range();
    first.setStart(long.firstChild, 0);
    first.setEnd(long.firstChild, 1);
    const whole = new Range();
    whole.selectNodeContents(short);
    const place = (of) => of.getBoundingClientRect();
    return [place(long).right - place(first).right, place(whole).left - place(short).left].map(Math.round);
  })()`);
  expect(places).toEqual([0, 0]);
});

test('a tooltip repeats a text only if it is cut off', async () => {
  // The inner element has a tooltip equal to its own text, and the paragraph around it has a
  // different one.
  await inPage(`document.querySelector('.sample').insertAdjacentHTML('afterbegin',
    '<p data-tip="Scheduled"><span id="name" class="cut" data-tip="Maya for Northwind" style="display: block">Maya for Northwind</span></p>')`);
  await sample.page.hover('#name');
  // At full width the name can be read, so its own tooltip would add nothing and the one of the
  // surrounding element is shown.
  await sample.reads('.tip:popover-open', 'Scheduled');
  // Now the name no longer fits, and its tooltip is the way to read all of it.
  await inPage(`document.getElementById('name').style.width = '60px'`);
  // Leaving and entering again makes the page decide anew which tooltip to show.
  await sample.page.mouse.move(5, 5);
  await sample.page.hover('#name');
  await sample.reads('.tip:popover-open', 'Maya for Northwind');
});
