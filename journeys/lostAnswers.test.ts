import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { type Change, changeInSilence, type Loss, type Place } from './testing/lostChange.ts';
import { administration } from './testing/lostChanges/administration.ts';
import { approvals } from './testing/lostChanges/approvals.ts';
import { chats } from './testing/lostChanges/chats.ts';
import { agents, knowledge } from './testing/lostChanges/knowledge.ts';
import { theirSettings } from './testing/lostChanges/settings.ts';
import { tasks } from './testing/lostChanges/tasks.ts';
import { work } from './testing/lostChanges/work.ts';
import { allowDesktop, signIn } from './testing/person.ts';

/** Those of one subject happen in the same window, one after the other, and may build on each other. */
const CHANGES: Readonly<Record<string, readonly Change[]>> = {
  chats,
  settings: theirSettings,
  tasks,
  knowledge,
  agents,
  approvals,
  administration,
  work,
};
const LOSSES: readonly Loss[] = ['cut', 'error', 'late'];
/** Of five applications at once none would have the time that a person gives it. */
const AT_ONCE = 3;

test('what was done is told as done, also when its answer is lost', { concurrency: AT_ONCE }, async t => {
  const subjects = Object.entries(CHANGES).map(([subject, changes]) =>
    t.test(subject, async t => {
      await using desk = await setUpDesk();
      await using application = await desk.start();
      const at: Place = { ...application, desk };
      const { user, admin } = desk.core.people;
      await signIn(at.page, changes === administration ? admin : user);
      await allowDesktop(at.page);
      for (const [index, change] of changes.entries()) {
        const lose = LOSSES[index % LOSSES.length]!;
        await t.test(change.name, () => changeInSilence(at, change, lose));
      }
    }),
  );
  await Promise.all(subjects);
});
