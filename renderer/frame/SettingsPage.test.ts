import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { madeUpSignIn } from '../testing/madeUp.ts';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const button = (name: string) => ({ role: 'button', name });
const asksFor = (page: ScenePage, channel: string, times = 1) =>
  page.waitFor((wanted, count) => fake.asked.filter(([name]) => name === wanted).length >= count, channel, times);

test('a setting is saved at once, and one that the system keeps says so beside its switch', async () => {
  const page = await pages.open({ scene: 'settings-general' });
  const atLogin = { role: 'switch', name: 'Open at login' };
  const isOn = () =>
    page.evaluate(() => document.querySelector('[aria-label="Open at login"]')?.getAttribute('aria-checked'));
  await page.click({ role: 'switch', name: 'Notifications' });
  await asksFor(page, 'app:saveSettings');
  assert.deepEqual(await page.asked('app:saveSettings'), [[{ notificationsEnabled: false }]]);
  assert.doesNotMatch(await page.text(), /didn’t accept/);

  const kept = { theme: 'system', language: 'en', autoLaunch: false } as never;
  await page.answer('app:saveSettings', kept);
  await page.click(atLogin);
  await page.waitForText('The system didn’t accept this change');
  assert.equal(await isOn(), 'false');
  await page.answer('app:saveSettings', { success: false } as never);
  await page.click(atLogin);
  await page.waitForText('This wasn’t saved');
  assert.equal(await isOn(), 'false');
  await page.close();
});

test('no device is signed out without a yes, and a refusal everywhere is told', async () => {
  const page = await pages.open({ scene: 'settings-account' });
  await page.answer('dialog:confirmChoice', false);
  await page.click(button('Sign out iPhone 17'));
  await asksFor(page, 'dialog:confirmChoice');
  await page.click(button('Sign out everywhere'));
  await asksFor(page, 'dialog:confirmChoice', 2);
  await page.answer('dialog:confirmChoice', true);
  await page.click(button('Sign out iPhone 17'));
  await asksFor(page, 'auth:sessions', 2);
  assert.deepEqual(await page.asked('auth:revokeSession'), [[`psess_${'1'.repeat(32)}`]]);
  assert.deepEqual(await page.asked('auth:logoutAllSessions'), []);
  await page.click(button('Sign out everywhere'));
  await page.waitForText('you’re still signed in everywhere');
  await page.close();
});

test('whoever adds a connector or a skill writes on in its first field', async () => {
  for (const [name, field, kind] of [
    ['New skill', 'Name'],
    ['Add', 'Name', 'Program'],
    ['Find more', 'Search connectors'],
  ] as const) {
    const page = await pages.open({ scene: 'connectors', width: 1200 });
    await page.click(button(name));
    await page.waitFor(() => document.querySelector('.ConnectorBody input') !== null);
    await page.type('会议');
    if (kind) await page.click({ role: 'tab', name: kind });
    await page.type('纪要');
    const written = () =>
      page.evaluate(
        wanted => [...document.querySelectorAll('input')].find(one => one.labels?.[0]?.textContent === wanted)?.value,
        field,
      );
    assert.equal(await written(), '会议纪要');
    await page.close();
  }
});

test('whoever decides about the tools of a connector has the button in sight, however many there are', async () => {
  const page = await pages.open({ scene: 'connectors-allow', height: 420 });
  await page.click('.Row-press');
  await page.waitFor(() => {
    const endOf = (selector: string) => document.querySelector(selector)?.getBoundingClientRect().bottom ?? 0;
    const button = endOf('.ConnectorBody-buttons > [data-kind="primary"]');
    return button > 0 && button <= innerHeight && endOf('.ConnectorTools') > innerHeight;
  });
  // With the keys one sees each that one comes to.
  await page.evaluate(() => document.querySelector<HTMLElement>('.ConnectorTools input')!.focus());
  const hidden = [];
  for (let presses = 0; presses < 6; presses++) {
    await page.press('Tab');
    const isSeen = await page.evaluate(() => {
      const focused = document.activeElement!;
      const { x, y, width, height } = focused.getBoundingClientRect();
      return focused.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
    if (!isSeen) hidden.push(presses);
  }
  assert.deepEqual(hidden, []);
  await page.close();
});

test('what can be pressed stays where it came, in whatever order the answers for its page come', async () => {
  for (const name of ['Account', 'Models', 'Support']) {
    const page = await pages.open({ scene: 'settings-general' });
    await page.waitForText(name);
    await page.evaluate(() => {
      const held: (() => void)[] = [];
      for (const [channel, answer] of Object.entries(fake.answers)) {
        const late = async (...args: never[]) => {
          await new Promise<void>(go => held.push(go));
          return (answer as (...args: never[]) => unknown)(...args);
        };
        Object.assign(fake.answers, { [channel]: late });
      }
      Object.assign(globalThis, { held });
    });
    // However long this takes here, no time goes by for the page.
    await page.protocol('Animation.enable');
    await page.protocol('Animation.setPlaybackRate', { playbackRate: 0 });
    await page.click(button(name));
    await page.waitFor(() => document.querySelector('.Answered-coming') !== null);
    const { moved, seen } = await page.evaluate(async () => {
      const { held } = globalThis as unknown as { held: (() => void)[] };
      const places = new Map<Element, number>();
      const moved: (string | null)[] = [];
      for (let quiet = 0; quiet < 5; quiet++) {
        for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
        for (const button of document.querySelectorAll('.PlacePage-column button')) {
          if (!button.checkVisibility({ visibilityProperty: true })) continue;
          const { top } = button.getBoundingClientRect();
          if ((places.get(button) ?? top) !== top) moved.push(button.textContent);
          places.set(button, top);
        }
        const next = held.pop();
        if (next) quiet = 0;
        next?.();
      }
      return { moved, seen: places.size };
    });
    assert.deepEqual(moved, [], name);
    assert.ok(seen > 2, name);
    await page.close();
  }
});

test('an answer that does not come hides what else can be done only for a moment', async () => {
  const page = await pages.open({ scene: 'settings-general' });
  await page.waitForText('Support');
  await page.evaluate(() => {
    for (const channel of Object.keys(fake.answers))
      Object.assign(fake.answers, { [channel]: () => new Promise(() => {}) });
  });
  await page.click(button('Account'));
  await page.waitFor(() => document.querySelector('.Answered-coming') !== null);
  await page.waitFor(() =>
    [...document.querySelectorAll('.PlacePage-column button')].every(one =>
      one.checkVisibility({ visibilityProperty: true }),
    ),
  );
  assert.ok(await page.evaluate(() => document.querySelectorAll('.PlacePage-column button').length > 0));
  await page.close();
});

test('what one person was told is gone before the next one looks', async () => {
  const page = await pages.open({ scene: 'settings-account' });
  await page.waitForText('iPhone 17');
  await page.evaluate(() => {
    fake.answers['auth:sessions'] = () => new Promise(() => {});
  });
  await page.emit('auth:updated', madeUpSignIn('Lena Hofer', 'other-lena'));
  await page.waitFor(() => !document.body.textContent?.includes('iPhone 17'));
  // Closed while it loads anew, the browser may never answer.
  await page.waitForText('New chat');
  await page.close();
});

test('a payment opens in the browser, and whoever comes back sees what it changed, also where that takes a while', async () => {
  const page = await pages.open({ scene: 'settings-plan' });
  await page.click(button('Buy for $5: 500 credits (opens in your browser)'));
  await page.waitForText('The page is open in your browser');
  await page.waitForText('Your order is number 7.');
  assert.deepEqual(await page.asked('auth:purchaseCredits'), [['starter']]);
  // A subscription that runs is changed; a second one would be charged beside it.
  await page.click(button('Choose Power (opens in your browser)'));
  await page.waitForText('You haven’t been charged. Payments are being looked after until noon.');
  assert.deepEqual(await page.asked('auth:openBillingPortal'), [['subscription_update']]);
  assert.deepEqual(await page.asked('auth:purchasePlan'), []);
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await asksFor(page, 'auth:getAccountBilling', 2);
  await asksFor(page, 'auth:getAccountBilling', 3);
  await page.evaluate(() => {
    const { answers } = fake as unknown as { answers: Record<string, () => Record<string, object>> };
    const [billing, known] = [answers['auth:getAccountBilling']!(), answers['auth:getUser']!()];
    const accountBilling = { ...billing['accountBilling'], plan: { planId: 'power', name: 'Power' } };
    answers['auth:getAccountBilling'] = () => ({ ...billing, accountBilling });
    answers['auth:getProfile'] = () => {
      answers['auth:getUser'] = () => ({ ...known, user: { ...known['user'], plan: 'power' } });
      return {};
    };
  });
  await page.waitFor(() => document.querySelector('.AccountButton-plan')?.textContent === 'Power');
  // Another plan may allow other models.
  for (const times of [1, 2]) {
    await page.click(button('Back to the chat'));
    await asksFor(page, 'modelSelection:getOptions', times);
    await page.emit('app:menuCommand', { command: 'openSettings' });
    await page.click(button('Plan'));
    await page.waitForText('Your plan');
  }
  await page.close();
});

test('where nothing can be bought no button promises it', async () => {
  const page = await pages.open({ scene: 'settings-plan-none' });
  await page.waitForText('There are no credits to buy');
  assert.equal(await page.evaluate(() => document.querySelectorAll('.PlacePage [title]').length), 0);
  await page.close();
});

test('the models are put in order by keyboard and by dragging, and go back when it is refused', async () => {
  const page = await pages.open({ scene: 'settings-models', height: 1_000 });
  const names = () =>
    page.evaluate(() => [...document.querySelectorAll('.OwnModels-name')].map(one => one.textContent![7]));
  await page.waitForText('Studio 0');
  await page.evaluate(() => document.querySelector<HTMLElement>('.OwnModels-grip')!.focus());
  await page.press('ArrowDown');
  await page.press('ArrowDown');
  assert.deepEqual(await names(), ['1', '2', '0']);
  await page.waitForText('Studio 0 Model 1 is now 3 of 3');
  const asked = (await page.asked('modelSelection:reorderUserModels')).at(-1);
  assert.deepEqual(asked, [['studio-1/model-2', 'studio-2/model-3', 'studio-0/model-1']]);

  await page.answer('modelSelection:reorderUserModels', { success: false });
  const { x, y } = await page.evaluate(() => {
    const place = document.querySelector('.OwnModels-grip')!.getBoundingClientRect();
    return { x: place.x + 10, y: place.y + 10 };
  });
  const mouse = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', by: number) =>
    page.protocol('Input.dispatchMouseEvent', { type, x, y: y + by, button: 'left', buttons: 1, clickCount: 1 });
  await mouse('mousePressed', 0);
  await mouse('mouseMoved', 50);
  await mouse('mouseReleased', 50);
  await page.waitForText('The new order wasn’t saved');
  const wish = (await page.asked('modelSelection:reorderUserModels')).at(-1);
  assert.deepEqual(wish, [['studio-2/model-3', 'studio-1/model-2', 'studio-0/model-1']]);
  assert.deepEqual(await names(), ['1', '2', '0']);
  await page.close();
});

test('models are added from the catalog, and taken away again', async () => {
  const page = await pages.open({ scene: 'settings-models', height: 1_000 });
  await page.waitForText('Add models');
  await page.click(button('Add models…'));
  await page.waitForText('Studio 4 Model 5');
  await page.click(button('Add Studio 4 Model 5'));
  await asksFor(page, 'modelSelection:getOptions', 2);
  await page.answer('modelSelection:userModels', { success: false });
  await page.click(button('Add Studio 5 Model 6'));
  await page.waitForText('The model wasn’t added');
  await page.press('Escape');
  await page.click(button('Remove Studio 1 Model 2'));
  await page.waitForText('The model wasn’t removed');
  const [, added, , removed] = await page.asked('modelSelection:userModels');
  assert.deepEqual(added, [{ operation: 'save', modelId: 'studio-4/model-5' }]);
  assert.deepEqual(removed, [{ operation: 'remove', modelId: 'studio-1/model-2' }]);
  await page.close();
});

test('the year is read day by day with the keyboard', async () => {
  const page = await pages.open({ scene: 'settings-usage' });
  const said = () => page.evaluate(() => document.querySelector('[type="range"]')?.getAttribute('aria-valuetext'));
  await page.waitForText('The past year');
  await page.waitFor(() => document.querySelector('[type="range"]') !== null);
  const today = await said();
  await page.evaluate(() => document.querySelector<HTMLElement>('[type="range"]')!.focus());
  await page.press('ArrowLeft');
  const lastWeek = await said();
  assert.notEqual(lastWeek, today);
  assert.match(lastWeek!, /2026|2027/);
  await page.waitForText(lastWeek!);
  await page.press('ArrowRight');
  assert.equal(await said(), today);
  await page.waitForText('Picture: a harbour at dawn');
  await page.close();
});

test('clearing all data takes along what the window had kept, and nothing when the person thinks better of it', async () => {
  const page = await pages.open({ scene: 'settings-support' });
  const kept = () => page.evaluate(() => localStorage.length);
  await page.answer('app:clearAllData', { success: false, cancelled: true, code: 'clear_all_data_cancelled' });
  await page.click(button('Clear…'));
  await asksFor(page, 'app:clearAllData');
  assert.ok((await kept()) > 0);
  await page.waitFor(() => document.querySelector('[role="alert"]') === null);
  await page.answer('app:clearAllData', { success: true });
  await page.click(button('Clear…'));
  await page.waitFor(() => localStorage.length === 0);
  await page.close();
});

test('the settings are left by Escape, back to the chat that was open', async () => {
  const page = await pages.open({ scene: 'frame' });
  const isTitled = (title: string) => page.waitFor(wanted => document.title === wanted, `${title} – VeskBrell`);
  await page.click('[data-conversation="c1"]');
  await page.emit('app:menuCommand', { command: 'openSettings' });
  await isTitled('Settings');
  await page.waitFor(() => document.activeElement?.textContent === 'Preferences');
  await page.click({ role: 'combobox', name: 'Language' });
  await page.waitFor(() => document.querySelector('[role="listbox"][data-open]') !== null);
  await page.press('Escape');
  // The key is the page's again once the focus is back in it.
  await page.waitFor(() => document.activeElement?.matches('button[role="combobox"]') === true);
  await isTitled('Settings');
  await page.press('Escape');
  await isTitled('Tidy up the Downloads folder');
  await page.close();

  const connectors = await pages.open({ scene: 'connectors-allow', width: 1200 });
  await connectors.click('.Row-press');
  await connectors.click('.ConnectorTools label');
  await connectors.press('Escape');
  await connectors.waitFor(() => document.querySelector('.Composer') !== null);
  await connectors.close();
});
