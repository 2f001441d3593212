/** What one chat wants to send to another, and where it may do so without asking. */
import { readCrossChatConfirmations, readCrossChatRules } from '../../core-adapter/tasks/agentTaskContracts.ts';
import { agentTaskRoutes } from '../../core-contracts/tasks/routes.ts';
import { isRecord } from '../../shared/reading/read.ts';
import type { ConfirmationAnswer, CrossChatAnswer } from '../../window-contract/requests/agentTasks.ts';
import {
  agentTaskErrorFields,
  confirmationAnswer,
  confirmationBody,
  refusedConfirmation,
  type TaskRequest,
} from './taskAnswers.ts';

export function createCrossChat(request: TaskRequest) {
  async function read<Item>(
    path: string,
    parse: (body: unknown) => { items: Item[] } | null,
  ): Promise<CrossChatAnswer<Item>> {
    const answer = await request(path);
    if (!answer.ok) return agentTaskErrorFields(answer, 'cross_chat_list_failed');
    const found = parse(answer.payload);
    return found ? { success: true, items: found.items } : { success: false, code: 'cross_chat_list_invalid' };
  }
  return {
    crossChatConfirmations: (path: string) => read(path, readCrossChatConfirmations),
    crossChatRules: () => read(agentTaskRoutes.crossChatRules.path(), readCrossChatRules),
    async decideCrossChat(crossChatConfirmationId: unknown, body: unknown): Promise<ConfirmationAnswer> {
      const path = agentTaskRoutes.crossChatDecision.pathOrNull({ crossChatConfirmationId });
      if (path === null) return refusedConfirmation(409, 'cross_chat_confirmation_not_found');
      const sent = confirmationBody(isRecord(body) ? body : {});
      if (!sent) return refusedConfirmation(400, 'cross_chat_decision_invalid');
      return confirmationAnswer(await request(path, { method: 'POST', body: sent }));
    },
    async deleteCrossChatRule(crossChatRuleId: unknown): Promise<ConfirmationAnswer> {
      const path = agentTaskRoutes.crossChatRule.pathOrNull({ crossChatRuleId });
      if (path === null) return refusedConfirmation(409, 'cross_chat_rule_not_found');
      return confirmationAnswer(await request(path, { method: 'DELETE' }));
    },
  };
}
