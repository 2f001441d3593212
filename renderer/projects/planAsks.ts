/** Changes to a project that an answer has planned: they wait on the message field of its chat. */
import { asks } from '../page/asks.ts';
import { openView } from '../page/openView.ts';
import { api, isRefusal, type Refusal } from '../state/bridge.ts';
import { session } from '../state/stores.ts';
import { cloudWords } from './cloud/cloudWords.ts';

// What reads projects is large, and most chats have none.
const later = () =>
  Promise.all([
    import('./core/projectList.ts'),
    import('./core/coreClients.ts'),
    import('./core/plans.ts'),
    import('./core/decidePlan.ts'),
  ]);

api.on('chat:terminal', ({ sessionId }) => void look(sessionId));

async function look(chat: string) {
  const { identity } = session.get();
  const [{ cloudProjectOf }, { hydrateOf, told }, { plansOf }, { decidePlan, planAskId }] = await later();
  const project = await cloudProjectOf(chat);
  if (!project) return;
  const whole = await told(() => hydrateOf(project.id));
  if (isRefusal(whole) || session.get().identity !== identity) return;
  const { id: projectId, label } = project;
  const question = { zh: cloudWords.question.zh(label), en: cloudWords.question.en(label) };
  for (const { commandId, title } of plansOf(whole)) {
    const decide = async (isApplied: boolean): Promise<Refusal | null> => {
      const end = await decidePlan(commandId, isApplied);
      if (typeof end !== 'string') return end;
      if (end === 'open') return { success: false };
      // What stood in the way is told where the changes are.
      if (end === 'conflicted') openView('project-plan', { commandId, projectId });
      return null;
    };
    asks.put({
      ...{ id: planAskId(commandId), chat, since: Date.now(), question, ...(title && { about: title }) },
      view: ['project-plan', { commandId, projectId }],
      choices: [
        { verb: cloudWords.apply, kind: 'primary', run: () => decide(true) },
        { verb: cloudWords.leave, run: () => decide(false) },
      ],
    });
  }
}
