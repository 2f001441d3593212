/** How far the assistant decides by itself, and what it has decided. */
import { permissionAutoRoutes } from '../../../core-contracts/approvals/permissionAutoRoutes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { MODELS } from '../account/models.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';

interface Decision extends JsonRecord {
  decisionId: string;
  undone: boolean;
}

export function permissionAutoHandlers({ accounts, records, conversations, clock }: Core) {
  const settings = records.listed<{ defaultMode: string; judgeModelId: string | null }>('permission-auto');
  const browser = records.listed<{ browserDecisionModelId: string | null }>('permission-auto-browser');
  const modes = records.listed<{ mode: string }>('permission-modes');
  const decided = records.listed<{ decisions: Decision[] }>('permission-decisions');

  const settingsOf = (userId: string) => settings.get(userId) ?? { defaultMode: 'ask', judgeModelId: null };
  const modeOf = (userId: string, conversationId: string) =>
    modes.get(conversationId)?.mode ?? settingsOf(userId).defaultMode;
  /** One is made up as soon as somebody looks, where it decides by itself. */
  function decisionsOf(userId: string, conversationId: string): Decision[] {
    const held = decided.get(conversationId)?.decisions;
    if (held || modeOf(userId, conversationId) !== 'auto') return held ?? [];
    const made = {
      decisionId: hex('permission_decision'),
      summary: 'npm install',
      allowed: true,
      undone: false,
      canUndo: true,
      createdAt: iso(clock.now()),
    };
    decided.put(conversationId, { decisions: [made] });
    return [made];
  }

  function browserOf(userId: string) {
    const settings = browser.get(userId) ?? { browserDecisionModelId: null };
    const modelId = settings.browserDecisionModelId ?? MODELS[0]!.modelId;
    const source = settings.browserDecisionModelId === null ? 'default' : 'user';
    const effective = { modelId, source, threshold: 0.6, timeoutMs: 4_000 };
    return ok({ settings, effective, laneOn: true, selectableModelIds: MODELS.map(one => one.modelId) });
  }

  return serve(permissionAutoRoutes, accounts.signedIn, {
    settings: {
      GET: ({ account }) => ok({ settings: settingsOf(account.userId) }),
      PUT({ account, body }) {
        const { defaultMode, judgeModelId } = body;
        settings.put(account.userId, {
          defaultMode: String(defaultMode),
          judgeModelId: judgeModelId === null ? null : String(judgeModelId),
        });
        return ok({ settings: settingsOf(account.userId) });
      },
    },
    browserDecision: {
      GET: ({ account }) => browserOf(account.userId),
      PUT({ account, body: { browserDecisionModelId: id } }) {
        browser.put(account.userId, { browserDecisionModelId: id === null ? null : String(id) });
        return browserOf(account.userId);
      },
    },
    mode: {
      GET: ({ account, values }) => ok({ mode: modeOf(account.userId, values.conversationId) }),
      PUT({ account, values: { conversationId }, body }) {
        if (!conversations.get(conversationId, account.userId)) return notFound('conversation');
        modes.put(conversationId, { mode: String(body['mode']) });
        return ok({ mode: modeOf(account.userId, conversationId) });
      },
    },
    decisions: ({ account, values }) => ok({ decisions: decisionsOf(account.userId, values.conversationId) }),
    undo({ account, values: { conversationId, permissionDecisionId } }) {
      const decisions = decisionsOf(account.userId, conversationId);
      if (!decisions.some(one => one.decisionId === permissionDecisionId)) return notFound('permission_decision');
      decided.put(conversationId, {
        decisions: decisions.map(one => (one.decisionId === permissionDecisionId ? { ...one, undone: true } : one)),
      });
      return ok();
    },
  });
}
