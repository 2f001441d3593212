/** Whether the documents of a conversation may be read in the cloud, as their person has decided. */
import {
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_DECISIONS,
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS,
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_SCOPES,
  assistantAttachmentCloudParser,
  type CloudParseFormat,
} from '../../../core-contracts/attachments/cloudParse.ts';
import { attachmentRoutes } from '../../../core-contracts/attachments/routes.ts';
import { ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { exact } from '../../../shared/reading/read.ts';
import { digest, oneOf, text } from '../../../shared/reading/values.ts';
import type { Core } from '../core.ts';
import { ask, opening, reply, type Script, step } from '../runs/script.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, refuse, serve } from '../server/handlers.ts';

const readConsent = exact({
  contentHash: digest,
  provider: text(),
  purpose: text(),
  conversationId: text(512),
  decision: oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSE_DECISIONS),
  scope: oneOf(ASSISTANT_ATTACHMENT_CLOUD_PARSE_SCOPES),
});

const formatOf = (fileName: string): CloudParseFormat | undefined =>
  ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS.find(format => fileName.toLowerCase().endsWith(`.${format}`));

/** What answers the question instead, where this computer is to read the document. */
const ON_DEVICE = 'device';

/** No device of the person can read their documents, so each is asked about, or all of a kind. */
export const cloudParseScript: Script = function* (turn) {
  yield* opening(turn);
  const { conversationId, files = [] } = turn;
  const lines: string[] = [];
  const settled = new Map<string, string>();
  for (const [ordinal, { attachmentId, contentHash, fileName, mimeType, byteLength }] of files.entries()) {
    const format = formatOf(fileName);
    if (!format) continue;
    let answer = settled.get(format) ?? settled.get(ON_DEVICE);
    if (!answer) {
      const path = attachmentRoutes.cloudParseConsent.path({ attachmentId });
      yield step(ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID, 'tool', 'waiting', {
        attachmentId,
        ordinal,
        fileName,
        byteLength,
        mime: mimeType,
        format,
        contentHash,
        conversationId,
        reason: 'no_device',
        deviceReason: 'no_device',
        dataPolicy: 'local_project_cloud_model',
        retainOriginal: true,
        consent: { ...assistantAttachmentCloudParser(format), path, scopes: ASSISTANT_ATTACHMENT_CLOUD_PARSE_SCOPES },
      });
      const words = {
        en: `May “${fileName}” be read in the cloud?`,
        zh: `可以在云端读取“${fileName}”吗？`,
      };
      const { with: given = 'declined' } = yield* ask(turn, 'cloud_parse_consent', words, [attachmentId]);
      answer = given.split(' ')[0]!;
      if (given.endsWith('conversation_same_format')) settled.set(format, answer);
      if (answer === ON_DEVICE) settled.set(ON_DEVICE, answer);
    }
    const said = {
      granted: turn.chinese ? '已在云端读取' : 'read in the cloud',
      declined: turn.chinese ? '没有读取' : 'not read',
      [ON_DEVICE]: turn.chinese ? '已在这台电脑上读取' : 'read on your computer',
    }[answer];
    lines.push(`- ${fileName}: ${said ?? answer}`);
  }
  const none = turn.chinese ? '请附上一个 PDF 或 Office 文档再试。' : 'Attach a PDF or an Office document to see it.';
  yield* reply(lines.join('\n') || none);
};

interface Decision {
  decision: string;
  scope: string;
  consentId: string;
  decidedAt: string;
}
interface Decided {
  attachments: Record<string, Decision>;
  sameFormat: { format: CloudParseFormat; consentId: string; grantedAt: string }[];
}

export function cloudParseHandlers({ accounts, attachments, clock, conversations, records, runs }: Core) {
  const decided = records.listed<Decided>('cloud-parse');
  const of = (conversationId: string): Decided => decided.get(conversationId) ?? { attachments: {}, sameFormat: [] };
  const answerWaiting = (conversationId: string, answer: string) => {
    for (const { run } of runs.waitingIn(conversationId))
      runs.answer(run.runId, { resolution: 'answered', with: answer });
  };

  return serve(attachmentRoutes, accounts.signedIn, {
    reader({ account, values: { conversationId } }) {
      if (!conversations.get(conversationId, account.userId)) return notFound('conversation');
      answerWaiting(conversationId, ON_DEVICE);
      return ok();
    },
    cloudParseConsent: {
      POST({ account, body, values: { attachmentId } }) {
        const found = attachments.get(attachmentId, account.userId)?.attachment;
        const consent = readConsent(body);
        const format = found && formatOf(found.fileName);
        if (!found || !format) return notFound('assistant_attachment');
        if (consent?.contentHash !== found.contentHash || consent.conversationId !== found.conversationId) {
          return refuse(400, 'cloud_parse_consent_invalid', 'This is no answer to a question of Core.');
        }
        const { conversationId, decision, scope } = consent;
        const [consentId, decidedAt] = [hex('cloud_parse_consent'), iso(clock.now())];
        const before = of(conversationId);
        const isForAll = scope === 'conversation_same_format';
        decided.put(conversationId, {
          attachments: { ...before.attachments, [attachmentId]: { decision, scope, consentId, decidedAt } },
          sameFormat: isForAll
            ? [...before.sameFormat.filter(one => one.format !== format), { format, consentId, grantedAt: decidedAt }]
            : before.sameFormat,
        });
        answerWaiting(conversationId, `${decision} ${scope}`);
        return ok();
      },
      DELETE({ account, values: { attachmentId } }) {
        const found = attachments.get(attachmentId, account.userId)?.attachment;
        if (!found) return notFound('assistant_attachment');
        const before = of(found.conversationId);
        const { [attachmentId]: gone, ...left } = before.attachments;
        decided.put(found.conversationId, { ...before, attachments: left });
        return ok({ revoked: gone ? 1 : 0, scope: 'document' });
      },
    },
    conversationCloudParseConsent({ account, values: { conversationId, format = null } }) {
      if (!conversations.get(conversationId, account.userId)) return notFound('conversation');
      const isMeant = (one: string | undefined) => format === null || one === format;
      const before = of(conversationId);
      const left = Object.entries(before.attachments).filter(([id, { scope }]) => {
        const name = attachments.get(id, account.userId)?.attachment.fileName ?? '';
        return scope === 'document' || !isMeant(formatOf(name));
      });
      const sameFormat = before.sameFormat.filter(one => !isMeant(one.format));
      decided.put(conversationId, { attachments: Object.fromEntries(left), sameFormat });
      return ok({ revoked: before.sameFormat.length - sameFormat.length, scope: 'conversation_same_format', format });
    },
    conversationCloudParseState({ account, values: { conversationId } }) {
      if (!conversations.get(conversationId, account.userId)) return notFound('conversation');
      const held = of(conversationId);
      const items = Object.entries(held.attachments).flatMap(([attachmentId, decision]) => {
        const found = attachments.get(attachmentId, account.userId)?.attachment;
        if (!found) return [];
        const { contentHash, fileName } = found;
        return {
          attachmentId,
          contentHash,
          fileName,
          format: formatOf(fileName),
          decision,
          originalRetained: true,
          tombstonedAt: null,
          tombstoneReason: null,
        };
      });
      return ok({ conversationId, attachments: items, sameFormatConsents: held.sameFormat });
    },
  });
}
