import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import { createWindowKeys, hasOpened, onlyRead, showsSecret } from './windowKeys.ts';

/** A window whose platform gives the keys to its own page each time that it comes to the front. */
function setUp() {
  let holder = 'page';
  const page = (name: string) => {
    const one = Object.assign(new EventEmitter(), {
      isDestroyed: () => false,
      focus() {
        holder = name;
        one.emit('focus');
      },
    });
    return one;
  };
  const sent: string[] = [];
  const own = Object.assign(page('page'), {
    sendInputEvent: ({ type, keyCode, modifiers = [] }: Electron.KeyboardInputEvent) =>
      void sent.push([holder, type, ...modifiers, keyCode].join(' ')),
    paste: () => void sent.push('paste'),
  });
  const [terminal, site] = [page('terminal'), page('site')];
  let isActive = true;
  const window = Object.assign(new EventEmitter(), { webContents: own, isFocused: () => isActive });
  const clock = new TestClock();
  const keys = createWindowKeys(window as never, clock);
  for (const view of [terminal, site]) keys.shows(view as never);
  return {
    keys,
    clock,
    own,
    terminal: terminal as typeof terminal & Electron.WebContents,
    site: site as typeof site & Electron.WebContents,
    holder: () => holder,
    sent,
    leave() {
      isActive = false;
      window.emit('blur');
    },
    comeBack() {
      isActive = true;
      own.focus();
      window.emit('focus');
    },
    press: () => own.emit('input-event', {}, { type: 'mouseDown' }),
    dismiss: () => own.emit('before-input-event', {}, { type: 'keyDown', key: 'Escape' }),
  };
}

test('who comes back to the window goes on writing where they were', () => {
  const { keys, terminal, site, own, holder, leave, comeBack, press } = setUp();
  assert.equal(keys.isInView(), false);
  terminal.focus();
  assert.equal(keys.isInView(), true);
  leave();
  assert.equal(keys.isInView(), false);
  comeBack();
  assert.equal(holder(), 'terminal');
  assert.equal(keys.isInView(), true);

  leave();
  // They come back by a click into the message field, of which the page hears first.
  press();
  comeBack();
  assert.equal(holder(), 'page');

  terminal.focus();
  leave();
  keys.toOwnPage();
  comeBack();
  assert.equal(holder(), 'page', 'a notice that they clicked leads to the chat');

  terminal.focus();
  leave();
  keys.hides(terminal);
  assert.equal(holder(), 'terminal', 'whoever gets the keys brings the window to the front');
  comeBack();
  assert.equal(holder(), 'page');
  leave();
  keys.goOn(site);
  assert.equal(holder(), 'page');
  comeBack();
  assert.equal(holder(), 'site');
  own.focus();
  leave();
  comeBack();
  assert.equal(holder(), 'page');
});

test('one key leads out of a view, but only for who is in it', () => {
  const { keys, own, terminal, site, holder } = setUp();
  const left: boolean[] = [];
  keys.whenLeft(isBack => left.push(isBack));
  const press = (page: typeof site, shift = false) =>
    page.emit('before-input-event', { preventDefault() {} } as never, { type: 'keyDown', key: 'F6', shift } as never);
  terminal.focus();
  // The assistant works in the other one.
  press(site);
  assert.deepEqual([holder(), left], ['terminal', []]);
  press(terminal, true);
  assert.deepEqual([holder(), left], ['page', [true]]);
  keys.toView(true);
  assert.equal(holder(), 'site', 'the one that came last');
  assert.equal(keys.fromView(), true);
  assert.equal(holder(), 'page');
  site.focus();
  keys.toView(true);
  assert.equal(keys.fromView(), false);
  assert.equal(holder(), 'site', 'whoever wrote there before writes on there');
  own.focus();
  keys.toView(false);
  assert.equal(keys.fromView(), false);
  assert.equal(holder(), 'site', 'and whoever went there by themselves');
  own.focus();
  keys.toView(true);
  site.emit('input-event', {} as never, { type: 'mouseDown' } as never);
  assert.equal(keys.fromView(), false);
  assert.equal(holder(), 'site', 'whoever has pressed something there writes on there');
  keys.hides(site);
  keys.hides(terminal);
  assert.equal(keys.toView(true), false);
});

test('a view that something has covered gets the keys again, unless the person went on elsewhere', async () => {
  const { keys, clock, own, terminal, site, holder, press, dismiss } = setUp();
  terminal.focus();
  keys.hides(terminal, true);
  assert.equal(holder(), 'terminal', 'nothing of it goes into the page');
  // The platform takes them from what is hidden, and gives them to nobody.
  own.focus();
  keys.shows(terminal);
  assert.equal(holder(), 'terminal');

  keys.hides(terminal, true);
  own.focus();
  press();
  keys.shows(terminal);
  assert.equal(holder(), 'page');

  for (const [leaves, expected] of [
    [dismiss, 'terminal'],
    [press, 'page'],
  ] as const) {
    terminal.focus();
    // A key of the menu opens the dialog.
    keys.toOwnPage();
    keys.hides(terminal, true);
    leaves();
    keys.shows(terminal);
    assert.equal(holder(), expected);
  }

  terminal.focus();
  keys.toOwnPage();
  await clock.advance(5000);
  keys.hides(terminal, true);
  dismiss();
  keys.shows(terminal);
  assert.equal(holder(), 'page', 'they have written in the page since');

  site.focus();
  keys.hides(terminal, true);
  keys.shows(terminal);
  assert.equal(holder(), 'site');
});

test('what is written over a page that is only read goes to the window’s own page, and nothing else does', async () => {
  const { keys, site, terminal, holder, sent } = setUp();
  let isReading = 0;
  keys.whenReading(() => isReading++);
  const held = { control: false, alt: false, meta: false };
  async function press(page: typeof site, key: string, more: Partial<Electron.Input> = {}) {
    let isKept = false;
    const event = { preventDefault: () => void (isKept = true) };
    page.emit('before-input-event', event as never, { type: 'keyDown', key, ...held, ...more } as never);
    if (isKept) assert.equal(holder(), 'site', 'the system’s own letter is still to come');
    await new Promise(setImmediate);
    return { isKept, sent: sent.splice(0), holder: holder() };
  }
  const letter = (key: string) => [`page keyDown ${key}`, `page char ${key}`];
  const cases: [key: string, more: Partial<Electron.Input>, sent: string[]][] = [
    ['m', {}, letter('m')],
    ['Ж', { code: 'Semicolon' }, letter('Ж')],
    ['?', { shift: true }, letter('?')],
    ['v', { control: true }, ['page keyDown control V']],
    ['м', { meta: true, code: 'KeyV' }, ['page keyDown meta V', 'paste']],
    // What is looked for would be a message.
    ['f', { control: true }, ['page keyDown control F']],
    ['Backspace', {}, ['page keyDown Backspace']],
    ['Backspace', { control: true }, ['page keyDown control Backspace']],
    ...[' ', 'Enter', 'ArrowDown', 'End', 'Tab'].map(key => [key, {}, []] as never),
    ['c', { control: true }, []],
    ['a', { meta: true }, []],
    ['m', { alt: true }, []],
    ['m', { type: 'keyUp' }, []],
  ];
  site.focus();
  assert.deepEqual(await press(site, 'm'), { isKept: false, sent: [], holder: 'site' }, 'it may have a field');
  let isUsed = false;
  let usesBlanks = true;
  onlyRead.set(site, () => (isUsed ? null : { usesBlanks }));
  for (const [key, more, expected] of cases) {
    site.focus();
    const isKept = expected.length > 0;
    const wanted = { isKept, sent: expected, holder: isKept ? 'page' : 'site' };
    assert.deepEqual(await press(site, key, more), wanted, `${key} ${JSON.stringify(more)}`);
  }
  assert.equal(isReading, cases.length);
  site.focus();
  assert.deepEqual(await press(site, 'Process'), { isKept: false, sent: [], holder: 'page' }, 'an input method');
  usesBlanks = false;
  site.focus();
  const blank = { isKept: true, sent: letter(' '), holder: 'page' };
  assert.deepEqual(await press(site, ' '), blank, 'there is nothing to turn to on a picture');

  terminal.focus();
  assert.deepEqual(await press(site, 'm'), { isKept: false, sent: [], holder: 'terminal' }, 'the assistant’s key');
  site.focus();
  isUsed = true;
  assert.deepEqual(await press(site, 'm'), { isKept: false, sent: [], holder: 'site' });
});

test('whoever writes with an input method has the window’s own page again after a press on what is only read', async () => {
  const { keys, clock, own, site, holder, sent } = setUp();
  const done: string[] = [];
  Object.assign(site, {
    sendInputEvent: ({ type, keyCode }: Electron.KeyboardInputEvent) => void done.push(`${type} ${keyCode}`),
    selectAll: () => void done.push('all'),
    copy: () => void done.push('copy'),
  });
  let usesBlanks = true;
  onlyRead.set(site, () => ({ usesBlanks }));
  let composes = true;
  keys.whenReading(
    () => {},
    () => composes,
  );
  function mouse(button = 'left') {
    site.focus();
    for (const type of ['mouseDown', 'mouseUp'] as const) {
      site.emit('before-mouse-event', {} as never, { type, button } as never);
    }
    return holder();
  }
  async function press(key: string, more: Partial<Electron.Input> = {}) {
    let isKept = false;
    const event = { preventDefault: () => void (isKept = true) };
    own.emit('before-input-event', event, { type: 'keyDown', key, control: false, meta: false, alt: false, ...more });
    await new Promise(setImmediate);
    return [isKept, holder(), ...done.splice(0)];
  }
  const rest = async () => {
    await clock.advance(300);
    return holder();
  };
  assert.equal(mouse(), 'site', 'they may press again');
  assert.equal(await rest(), 'page');
  assert.deepEqual(await press('Process'), [false, 'page']);
  assert.deepEqual(await press('PageDown'), [false, 'page'], 'they write by then');
  for (const [key, more, told] of [
    ['PageDown', {}, ['keyDown PageDown']],
    ['ArrowDown', {}, ['keyDown Down']],
    ['Tab', {}, ['keyDown Tab']],
    [' ', {}, ['keyDown  ', 'char  ']],
    ['a', { control: true }, ['all']],
    ['c', { control: true }, ['copy']],
  ] as const) {
    mouse();
    assert.equal(await rest(), 'page');
    assert.deepEqual(await press('Control'), [false, 'page']);
    assert.deepEqual(await press(key, more), [true, 'site', ...told]);
    assert.equal(await rest(), 'page', 'they may write again');
  }
  usesBlanks = false;
  mouse();
  await rest();
  assert.deepEqual(await press(' '), [false, 'page'], 'there is nothing to turn to on a picture');
  mouse('right');
  assert.equal(await rest(), 'site', 'its menu is for what is selected there');
  onlyRead.delete(site);
  mouse();
  assert.equal(await rest(), 'site', 'it may have a field');
  onlyRead.set(site, () => ({ usesBlanks }));
  mouse();
  onlyRead.set(site, () => null);
  assert.equal(await rest(), 'site', 'a field has come meanwhile');
  onlyRead.set(site, () => ({ usesBlanks }));
  keys.reads(site, true);
  assert.equal(await rest(), 'page', 'they have pressed its text');
  keys.reads(site, false);
  assert.equal(await rest(), 'site', 'what they have pressed has brought up a field');
  mouse();
  await rest();
  await press('m');
  keys.reads(site, false);
  assert.equal(await rest(), 'page', 'they write by then');
  onlyRead.set(site, () => ({ usesBlanks, usesDelete: true }));
  mouse();
  assert.equal(await rest(), 'page', 'a button has opened nothing');
  assert.deepEqual(await press('Delete'), [true, 'site', 'keyDown Delete']);
  hasOpened.set(site, async () => true);
  mouse();
  assert.equal(await rest(), 'site', 'a menu would close');
  hasOpened.delete(site);
  composes = false;
  mouse();
  assert.equal(await rest(), 'site');
  assert.deepEqual(sent, []);
});

test('while a secret is asked for, whoever writes in a page beside the chat is brought back once they rest', async () => {
  const { keys, clock, site, terminal, holder } = setUp();
  let isReading = 0;
  keys.whenReading(() => isReading++);
  onlyRead.set(site, () => null);
  site.focus();
  keys.asksSecret(true);
  await clock.advance(900);
  site.emit('before-input-event', {} as never, { type: 'keyDown', key: 'm' } as never);
  await clock.advance(999);
  assert.equal(holder(), 'site');
  await clock.advance(1);
  assert.equal(holder(), 'page');
  assert.equal(isReading, 1);
  site.focus();
  await clock.advance(9000);
  assert.equal(holder(), 'site', 'they have gone there again');
  keys.asksSecret(true);
  site.emit('before-mouse-event', {} as never, { type: 'mouseDown', button: 'left' } as never);
  await clock.advance(9000);
  assert.equal(holder(), 'site', 'they have pressed something there since');
  keys.asksSecret(true);
  terminal.focus();
  await clock.advance(9000);
  assert.equal(holder(), 'terminal', 'it may ask itself');
  site.focus();
  keys.asksSecret(false);
  await clock.advance(9000);
  assert.equal(holder(), 'site');
});

test('the rest of a password whose page goes out of sight lands nowhere else, and in it once it is back', async () => {
  const { keys, clock, own, site, holder, press } = setUp();
  let isSecret = true;
  showsSecret.set(site, async () => isSecret);
  const key = (page: typeof site, key: string) => {
    let isKept = false;
    const event = { preventDefault: () => void (isKept = true) };
    page.emit('before-input-event', event as never, { type: 'keyDown', key, control: false, meta: false } as never);
    return isKept;
  };
  const inMessage = (name: string) => !key(own as never, name);
  async function hide({ after = 0, last = 'p' } = {}) {
    keys.shows(site);
    site.focus();
    key(site, last);
    await clock.advance(after);
    keys.hides(site);
    await new Promise(setImmediate);
    assert.equal(holder(), 'page');
  }
  await hide();
  for (const name of ['a', ' ', 'Enter', 'Backspace']) {
    await clock.advance(1900);
    assert.equal(inMessage(name), false, name);
  }
  keys.shows(site);
  assert.equal(holder(), 'site', 'they have brought it back');

  await hide();
  inMessage('a');
  await clock.advance(2000);
  assert.equal(inMessage('a'), true, 'they have seen it');
  keys.shows(site);
  assert.equal(holder(), 'page', 'they write elsewhere by now');

  await hide();
  press();
  assert.equal(inMessage('a'), true, 'they have pressed where they write');
  await hide({ after: 2000 });
  assert.equal(inMessage('a'), true, 'they had stopped before');
  await hide({ last: 'Enter' });
  assert.equal(inMessage('a'), true, 'it was whole');
  isSecret = false;
  await hide();
  assert.equal(inMessage('a'), true, 'it was no password');
});
