import { type KeyboardEvent, useEffect, useRef } from 'react';
import type { PatchConflictKind } from '../../../core-adapter/projects/commandBusPatch.ts';
import type { LocalFileContent } from '../../../core-contracts/runner/files/projectFiles.ts';
import { latinKey } from '../../../shared/latinKey.ts';
import { orNull, type Read, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { Lines } from '../../design/Lines.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { openHome, openView } from '../../page/openView.ts';
import { useTypedValue } from '../../page/typed/useTyped.ts';
import { isRefusal } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import type { ProjectSource } from '../source/source.ts';
import { filesWords } from './filesWords.ts';

const anyText = text(undefined, 0);
/** What Core says of a change whose text is no longer the one that it began with. */
const OUTDATED: readonly string[] = [
  ...(['base_mismatch', 'find_not_found', 'find_ambiguous'] satisfies PatchConflictKind[]),
  'revision_conflict',
];
/** Why the Runner let nobody change a file. */
/** Another folder may stand in its place. */
export const AWAY = 'binding_root_unavailable';

export function whyNotChanged(code: string, t: { notAllowed: string; busy: string; away: string }): string | null {
  if (code === AWAY) return t.away;
  if (code === 'policy_denied' || code === 'path_denied') return t.notAllowed;
  return code === 'fs_binding_busy' ? t.busy : null;
}

/** What the person writes, and the text that they began with: it may change meanwhile. */
const readDraft = orNull(record({ revision: text(), before: anyText, written: anyText }));
type Draft = Read<typeof readDraft>;

/** A field knows one kind of line ending: a text with several would come back changed all over. */
const hasOneEnding = (content: string) =>
  !/\r(?!\n)/.test(content) && (!content.includes('\r') || !/(?<!\r)\n/.test(content));
/** What was read must be the whole file, byte for byte: else saving it would lose the rest. */
const isWhole = ({ content, size, truncated }: LocalFileContent) =>
  !truncated && new TextEncoder().encode(content).length === size;
export function canBeEdited({ planEdit, write }: ProjectSource, file: LocalFileContent): boolean {
  if (!hasOneEnding(file.content)) return false;
  return write ? isWhole(file) : planEdit !== undefined && !file.truncated && file.content !== '';
}

/** The draft of a file, kept until it is planned or discarded. */
export const useDraft = (source: ProjectSource, path: string) =>
  useTypedValue<Draft>(source.id, `edit ${path}`, readDraft, null);

export const draftOf = ({ revision, content }: Pick<LocalFileContent, 'revision' | 'content'>): Draft => ({
  revision,
  before: content,
  written: content,
});

/** What was typed after the press stays, upon the text that there is by now. Nothing `sent`: the person goes on writing. */
const writtenSince = (base: Omit<NonNullable<Draft>, 'written'>, sent: string | null) => (now: Draft) =>
  now === null || now.written === sent ? null : { ...base, written: now.written };

interface EditTextProps {
  source: ProjectSource;
  path: string;
  draft: NonNullable<Draft>;
  /** Here and now: the field takes the focus from the button, which is gone by then. */
  isBegun: boolean;
  /** Where one has looked before. */
  line: number | null;
  onDraft(next: Draft | ((now: Draft) => Draft)): void;
}

/** The person changes a text. In a folder that is all; at Core it becomes a plan, which they see before it counts. */
export function EditText({ source, path, draft, isBegun, line, onDraft }: EditTextProps) {
  const t = useWords(filesWords);
  const common = useWords(commonWords);
  const { revision, before, written } = draft;
  const saving = useAction(async (goesOn: boolean) => {
    if (source.write) {
      const saved = await source.write({ path, revision }, written);
      const base = isRefusal(saved) ? null : { revision: saved.revision, before: written };
      if (base) onDraft(writtenSince(base, goesOn ? null : written));
      return saved;
    }
    const home = openHome();
    const planned = await source.planEdit!({ path, revision, content: before }, written);
    if ('commandId' in planned) {
      onDraft(writtenSince({ revision, before }, written));
      openView('project-plan', { commandId: planned.commandId, projectId: source.id }, home);
    }
    return planned;
  });
  const code = saving.refusal?.code ?? '';
  const isOutdated = OUTDATED.includes(code);
  const isChanged = written !== before;
  function onKeyDown(event: KeyboardEvent) {
    const { key, ctrlKey, metaKey, shiftKey, altKey } = event;
    if (key === 'Tab' && !(ctrlKey || metaKey || shiftKey || altKey)) {
      // By Shift+Tab one leaves the text.
      event.preventDefault();
      document.execCommand('insertText', false, /^\t/m.test(written) ? '\t' : '  ');
    }
    if (latinKey(event) !== 's' || !(ctrlKey || metaKey) || shiftKey || altKey) return;
    event.preventDefault();
    if (isChanged && !saving.isBusy && !event.repeat) void saving.run(true);
  }
  const field = useRef<HTMLTextAreaElement>(null);
  const begin = useRef(isBegun ? line : null);
  useEffect(() => {
    if (begin.current === null || !field.current) return;
    const at = written
      .split(/(?<=\n)/)
      .slice(0, begin.current - 1)
      .join('')
      .replaceAll('\r', '').length;
    begin.current = null;
    field.current.setSelectionRange(at, at);
    // It comes into sight as the field takes the focus.
    field.current.blur();
    field.current.focus();
  });
  return (
    <div className="FilesView-edit">
      <Lines
        ref={field}
        aria-label={t.text(path)}
        spellCheck={false}
        // The person has just asked to write here.
        autoFocus={isBegun}
        rows={Math.min(30, Math.max(8, written.split('\n').length + 1))}
        value={written}
        onKeyDown={onKeyDown}
        onChange={({ target: { value } }) =>
          onDraft({ ...draft, written: before.includes('\r\n') ? value.replaceAll('\n', '\r\n') : value })
        }
      />
      <Refused refusal={saving.refusal} known={isOutdated ? t.editedMeanwhile : whyNotChanged(code, t)}>
        {t.notPlanned}
      </Refused>
      <div>
        <Button size="small" onClick={() => onDraft(null)}>
          {isChanged ? t.discard : common.close}
        </Button>
        <Button
          size="small"
          kind="primary"
          busy={saving.isBusy}
          disabled={!isChanged}
          onClick={() => void saving.run(false)}
        >
          {source.write ? t.save : t.check}
        </Button>
      </div>
    </div>
  );
}
