/** What one chat wants to send to another, and to which chats it may do so without asking. */
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Approvals } from '../chat/approvals.ts';
import { idOf, type Run, turnOf } from '../runs/run.ts';
import type { Runs } from '../runs/runs.ts';
import { type AskedByUser, hex } from '../server/accounts.ts';
import { notFound, type Reply } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';

export interface CrossChatRule {
  userId: string;
  ruleId: string;
  target: { conversationId: string; title: string };
  createdAt: string;
}

const TARGET = { conversationId: 'conversation-coast', title: 'Trip to the coast' };

export function openCrossChat(of: { records: Records; approvals: Approvals; runs: Pick<Runs, 'of' | 'answer'> }) {
  const { records, approvals, runs } = of;
  const rules = records.listed<CrossChatRule>('cross-chat-rules');
  const rulesOf = (userId: string) => rules.all().filter(one => one.userId === userId);

  function asked(run: Run) {
    const { runId, conversationId, updatedAt: createdAt } = run.run;
    const confirmationId = idOf(runId, 'cross_chat', '');
    const preview = turnOf(run, () => '').chinese ? '从港口问好！' : 'Hello from the harbour!';
    const actionLabel = { zh: '向另一个对话发送消息', en: 'Send a message to another chat' };
    const about = { action: 'chat.send', actionLabel, object: preview, destination: TARGET.title };
    const { binding } =
      approvals.get(confirmationId)?.review ?? approvals.ask({ ...about, kind: 'cross_chat', id: confirmationId });
    const told = { confirmationId, conversationId, conversationTitle: null, target: TARGET, preview, createdAt };
    return { ...told, state: 'pending', rememberable: true, reviewDigest: binding.bindingDigest, run };
  }

  /** Those that wait. Where a rule allows it, the run goes on by itself. */
  function waiting(userId: string) {
    const own = runs.of(userId, 20).filter(run => run.script === 'relay' && run.wait);
    const isAllowed = rulesOf(userId).some(one => one.target.conversationId === TARGET.conversationId);
    if (!isAllowed) return own.map(asked);
    for (const { run } of own) runs.answer(run.runId, { resolution: 'approved', with: 'approve' });
    return [];
  }

  return {
    rulesOf,
    forget: (ruleId: string) => rules.delete(ruleId),
    pending: (userId: string): JsonRecord[] => waiting(userId).map(({ run: _, ...told }) => told),
    decide(id: string, request: AskedByUser): Reply {
      const { userId } = request.account;
      const found = waiting(userId).find(one => one.confirmationId === id);
      if (!found) return notFound('cross_chat_confirmation');
      const decided = approvals.decide(id, request);
      if (decided.status !== 200) return decided;
      const { decision, rememberTarget } = request.body;
      if (decision === 'approve' && rememberTarget === true) {
        const ruleId = hex('rule');
        rules.put(ruleId, { userId, ruleId, target: TARGET, createdAt: found.createdAt });
      }
      const resolution = decision === 'approve' ? 'approved' : 'denied';
      runs.answer(found.run.run.runId, { resolution, with: String(decision) });
      return decided;
    },
  };
}
