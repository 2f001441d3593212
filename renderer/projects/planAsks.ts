/** Changes to a project that an answer has planned: they wait on the message field of its chat. */
import { own } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { asks } from '../page/asks.ts';
import { openHome, openView } from '../page/openView.ts';
import { api, isRefusal, type Refusal } from '../state/bridge.ts';
import { connection, conversations, settings } from '../state/stores.ts';
import { textIn } from '../words/useWords.ts';
import { cloudWords } from './cloud/cloudWords.ts';
import type { ShownPlan } from './core/decidePlan.ts';

// What reads projects is large, and most chats have none.
const later = () =>
  Promise.all([
    import('./core/projectList.ts'),
    import('./core/coreClients.ts'),
    import('./core/plans.ts'),
    import('./core/decidePlan.ts'),
  ]);

api.on('chat:terminal', ({ sessionId }) => void look(sessionId));

/** In these it may have been planned lately. */
const MOST_PROJECTS = 12;
/** What was planned before this page was there waits as well. */
async function lookAround(): Promise<void> {
  const chats = new Map<string, string>();
  for (const { id, projectId } of conversations.get().list ?? []) {
    if (projectId && !chats.has(projectId)) chats.set(projectId, id);
  }
  for (const chat of [...chats.values()].slice(0, MOST_PROJECTS)) {
    await look(chat);
  }
}
let hasLooked = false;
function begin() {
  if (hasLooked || conversations.get().list === null) return;
  hasLooked = true;
  void lookAround();
}
conversations.subscribe(begin);
begin();
connection.onChanged(isOnline => void (isOnline && hasLooked && lookAround()));

const plannedIn = (shown: ShownPlan | Refusal): string | undefined =>
  isRefusal(shown) ? undefined : text(512)(own(shown.command.runBinding ?? {}, 'conversationId'));

async function look(chat: string, isChanged = false) {
  const [
    { cloudProjectOf },
    { hydrateOf, valueOrRefusal },
    { plansOf },
    { decidePlan, PLAN_CHANGED, planAskId, readPlan },
  ] = await later();
  const project = await cloudProjectOf(chat);
  if (!project) return;
  const whole = await valueOrRefusal(() => hydrateOf(project.id));
  if (isRefusal(whole)) return;
  const { id: projectId, label } = project;
  const question = { zh: cloudWords.question.zh(label), en: cloudWords.question.en(label) };
  for (const { commandId, title } of plansOf(whole)) {
    const id = planAskId(commandId);
    // A card keeps its plan: who has looked at that one agrees to no other that came in its place.
    if (!isChanged && asks.get().list.some(one => one.id === id && one.choices.length > 0)) continue;
    const shown = await valueOrRefusal(() => readPlan(commandId));
    const decide = async (plan: ShownPlan, isApplied: boolean): Promise<Refusal | null> => {
      const home = openHome();
      const end = await decidePlan(plan, isApplied);
      if (typeof end !== 'string') {
        if (end.code !== PLAN_CHANGED) return end;
        // What is asked next is the plan as it is by then.
        void look(chat, true);
        return { ...end, error: textIn(cloudWords.planChanged, settings.get().language) };
      }
      if (end === 'open') return { success: false };
      // What stood in the way is told where the changes are.
      if (end === 'conflicted') openView('project-plan', { commandId, projectId }, home);
      // Somebody may have decided otherwise before.
      return isApplied === (end !== 'left') ? null : { success: false };
    };
    asks.put({
      id,
      // Another chat of the project may have been looked into.
      chat: plannedIn(shown) ?? chat,
      since: Date.now(),
      question,
      ...(title && { about: title }),
      view: ['project-plan', { commandId, projectId }],
      // Unseen, nothing can be said to it here.
      choices: isRefusal(shown)
        ? []
        : [
            { verb: cloudWords.apply, kind: 'primary', run: () => decide(shown, true) },
            { verb: cloudWords.leave, run: () => decide(shown, false) },
          ],
    });
  }
}
