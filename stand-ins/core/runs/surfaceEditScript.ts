/** Changes one element of a page that the user pointed at: it gets the words of the message. */
import type { ASSISTANT_SURFACE_EDIT_STEP_IDS } from '../../../core-contracts/run-step-facts/surfaceEdit.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Artifacts } from '../chat/artifacts.ts';
import type { CreateRequest } from './createRequest.ts';
import { type EditedElement, opening, reply, type Script, step } from './script.ts';
import { WEB_PAGE, webPageFacts } from './webpageScript.ts';

const ROUTE = { ...WEB_PAGE, route: 'artifact_edit', operation: 'artifact.edit' };

type Whole = (artifactId: string, artifactVersionId: string) => ReturnType<Artifacts['whole']>;

export function editedElement({ surfaceSelection, artifactReference }: CreateRequest, whole: Whole) {
  if (!isRecord(surfaceSelection) || !isRecord(artifactReference)) return null;
  const of = (record: JsonRecord, key: string) => String(own(record, key) ?? '');
  const held = whole(of(artifactReference, 'artifactId'), of(artifactReference, 'artifactVersionId'));
  if (!held) return null;
  const { artifactId, artifactVersionId, title, artifactKind } = held.version;
  const files = held.files.map(({ filePath, mimeType }, at) => ({ filePath, mimeType, content: held.contents[at]! }));
  const [selector, text, tagName] = ['selector', 'text', 'tagName'].map(key => of(surfaceSelection, key)) as [
    string,
    string,
    string,
  ];
  return { selector, text, tagName, page: { artifactId, artifactVersionId, title, artifactKind, files } };
}

const SIGNS: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };
const escaped = (text: string) => text.replace(/[&<>]/g, sign => SIGNS[sign]!);

/** The words in quotes, where there are some. */
const wordsOf = (text: string) => escaped(/[“"「`](.+?)[”"」`]/.exec(text)?.[1] ?? text);

const fact = (stepId: (typeof ASSISTANT_SURFACE_EDIT_STEP_IDS)[number], status: string, facts: JsonRecord) =>
  step(stepId, 'surface_edit', status, { attemptGeneration: 1, ...facts });

function withWords({ text, page }: EditedElement, words: string) {
  const [primary, ...others] = page.files;
  const content = primary!.content.replace(`>${escaped(text)}<`, () => `>${words}<`);
  return content === primary!.content ? null : [{ ...primary!, content }, ...others];
}

export const surfaceEdit: Script = function* (turn) {
  const { edited } = turn;
  yield* opening(turn, ROUTE, webPageFacts);
  if (!edited) {
    return yield* reply(
      turn.chinese ? '请先在旁边的网页里框选一处。' : 'Point at an element of a page beside the chat first.',
    );
  }
  const { selector, tagName, page } = edited;
  const words = wordsOf(turn.text);
  const decision = { editScope: 'fragment', selector, decidedBy: 'rule', reasonCode: 'element_selected', order: 1 };
  yield fact('artifact.edit.scope', 'completed', decision);
  const html = `<${tagName}>${words}</${tagName}>`;
  let seq = 0;
  for (let offset = 0; offset < html.length; offset += 6) {
    const htmlDelta = html.slice(offset, offset + 6);
    yield fact('artifact.edit.fragment', 'in_progress', { seq: ++seq, offset, final: false, htmlDelta, selector });
    yield { pauseMs: 250 };
  }
  const { length: offset } = html;
  const files = withWords(edited, words);
  if (!files) {
    const mergeReason = 'element_changed';
    yield fact('artifact.edit.fragment', 'failed', { seq: ++seq, offset, final: true, htmlDelta: '', mergeReason });
    const error = { code: 'surface_edit_merge_failed', message: 'The element could not be changed.', retryable: true };
    yield { event: 'run_failed', payload: { error } };
    return;
  }
  const { artifactId } = page;
  const artifactVersionId = turn.id('artifact_version');
  yield fact('artifact.edit.fragment', 'completed', {
    seq: ++seq,
    offset,
    final: true,
    htmlDelta: '',
    htmlSoFar: html,
    selector,
    artifactId,
    artifactVersionId,
  });
  const parentArtifactVersionId = page.artifactVersionId;
  const isBroken = /broken|坏/.test(turn.text);
  yield { commits: { ...page, files, artifactVersionId, parentArtifactVersionId, isBroken } };
  yield* reply(turn.chinese ? '改好了。' : 'It is changed.');
};
