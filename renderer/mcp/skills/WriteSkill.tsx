import { useRef, useState } from 'react';
import {
  type KernelSkillEntry,
  parseKernelSkillPathLabel,
  readKernelSkillInvalidIssues,
} from '../../../core-adapter/mcp/skillRecords.ts';
import {
  buildKernelSkillWriteRequest,
  checkKernelSkillMarkdown,
  type SkillWriteRequestV1,
} from '../../../core-adapter/mcp/skillWrites.ts';
import { KERNEL_SKILL_WRITE_LIMITS } from '../../../core-contracts/mcp/skillRoutes.ts';
import { sameJson } from '../../../shared/json.ts';
import { nullable, orNull, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { TextArea } from '../../design/TextArea.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Answered, codeOf, isOutdated, Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { dropView } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useTypedValue } from '../../page/typed/useTyped.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { startInField } from '../catalog/startInField.ts';
import '../one/ConnectorBody.css';
import { issueWords } from './SkillBody.tsx';
import { skillCatalog, titleOf, useSkill, writeSkill } from './skills.ts';
import { skillsWords } from './skillsWords.ts';
import { readSkillText, type SkillText, skillNameOf, writeSkillText } from './skillText.ts';

const VIEW = 'write-skill';
const EMPTY: SkillText = { description: '', instructions: '', head: '' };

/** Core doesn't give back the text of a skill. What was written here last is kept for the next edit. */
const keptText = orNull(record({ digest: text(64, 0), markdown: text(70_000) }));

const anyText = text(undefined, 0);
/** What is typed stays until it is saved or discarded, wherever the person goes meanwhile, and however long it is. */
const keptDraft = orNull(
  record({
    title: anyText,
    description: anyText,
    instructions: anyText,
    head: anyText,
    /** Of the version with which the edit began; null for a new skill. */
    digest: nullable(text(64)),
  }),
);
type Draft = NonNullable<ReturnType<typeof keptDraft>>;
const useDraft = (of: unknown) => useTypedValue('skill-draft', String(of ?? 'new'), keptDraft, null);

/** Writes a new skill, or one that the person has, anew. */
export function WriteSkill({ of }: ViewProps) {
  const skill = useSkill(of);
  return (
    <div className="ConnectorBody">
      {skill ? <Edited key={String(of)} of={of} skill={skill} /> : <Editor of={of} skill={null} first={EMPTY} />}
    </div>
  );
}

function Edited({ of, skill }: { of: unknown; skill: KernelSkillEntry }) {
  const t = useWords(skillsWords);
  const { name, path, digest, description } = skill.record;
  const [kept] = useTypedValue('skill', name, keptText, null);
  const place = parseKernelSkillPathLabel(path, name);
  const read = useAnswer(async () => {
    if (place?.kind === 'bound') {
      const file = operationAnswer(
        api.localRunner.filesRead(place.rootId, `${place.directory}/SKILL.md`, { encoding: 'utf8' }),
      );
      const told = await part(file, ({ content }) => readSkillText(content));
      if (!isRefusal(told)) return { text: told, isLost: false };
      const folders = await ask(api.localRunner.listBindings());
      // Nobody writes over a text that only could not be read just now.
      if (isRefusal(folders) || folders.some(({ rootId }) => rootId === place.rootId)) return told;
      return { text: { ...EMPTY, description }, isLost: false };
    }
    const held = kept?.digest === digest ? readSkillText(kept.markdown) : null;
    return { text: held ?? { ...EMPTY, description }, isLost: held === null };
    // After a start, what was kept comes a moment later.
  }, `${digest} ${kept?.digest}`);
  const [draft] = useDraft(of);
  if (!draft && !read.answer) return <Answered of={read}>{() => null}</Answered>;
  return (
    <>
      {read.answer?.isLost && <Notice kind="warning">{t.lostText}</Notice>}
      <Editor of={of} skill={skill} first={read.answer?.text ?? EMPTY} />
    </>
  );
}

interface EditorProps {
  of: unknown;
  skill: KernelSkillEntry | null;
  first: SkillText;
}

const FOR_ALL = '';

function Editor({ of, skill, first }: EditorProps) {
  const t = useWords(skillsWords);
  const [draft, setDraft] = useDraft(of);
  const written: Draft = draft ?? {
    title: skill ? titleOf(skill.record.name) : '',
    ...first,
    digest: skill?.record.digest ?? null,
  };
  const { title, digest } = written;
  const write = (change: Partial<Draft>) => setDraft({ ...written, ...change });
  const folders = useAnswer(() => api.localRunner.listBindings());
  const place = skill && parseKernelSkillPathLabel(skill.record.path, skill.record.name);
  const known = (folders.answer ?? []).flatMap(({ workspaceBindingId: value, displayPath: label, rootId }) =>
    value === null ? [] : [{ value, label, rootId }],
  );
  const [chosen, setChosen] = useState(FOR_ALL);
  const folder =
    place?.kind === 'bound' ? (known.find(({ rootId }) => rootId === place.rootId)?.value ?? null) : chosen;
  // A skill of a folder is written into that folder, or nowhere.
  const isHomeless = place?.kind === 'bound' && folder === null && folders.answer !== null;
  // Core writes skills to the top of a folder only: there it would become a second one.
  const isDeep = place?.kind === 'bound' && !place.topLevel;
  const name = skill?.record.name ?? skillNameOf(title);
  const [, keep] = useTypedValue('skill', name, keptText, null);
  const markdown = writeSkillText(name, written);
  const check = checkKernelSkillMarkdown({ markdown, dirName: name });
  const isTooLong = markdown.length > KERNEL_SKILL_WRITE_LIMITS.skillMarkdownBytes;
  const issues = [...check.issues, ...(isTooLong ? ['skill_too_large'] : [])];
  const isUnnamed = title.trim() !== '' && name === '';
  const isEmpty = title.trim() === '' || written.description.trim() === '' || written.instructions.trim() === '';

  const saving = useAction(async (): Promise<Saved | Refusal> => {
    const request = buildKernelSkillWriteRequest({
      scope: folder ? 'project' : 'user',
      name,
      skillMarkdown: markdown,
      ...(folder && { bindingId: folder }),
      ...(place?.kind === 'bound' && { projectDir: place.directory.includes('.claude/') ? 'claude' : 'agents' }),
      ...(digest !== null && { expectedDigest: digest }),
    });
    if (!request.ok) return { success: false, code: request.code };
    const saved = finished(await writeSkill(request.body), request.body, keep);
    if (isRefusal(saved)) return saved;
    // What was typed after the press stays, and changes what was just saved.
    let isNewer = false;
    setDraft(now => {
      isNewer = now !== null && !sameJson(now, written);
      return now && isNewer ? { ...now, digest: now.title === title ? saved.digest : null } : null;
    });
    if (!isNewer) dropView(VIEW, of);
    return saved;
  });

  return (
    <form
      ref={startInField}
      className="ConnectorBody-form"
      onSubmit={event => {
        event.preventDefault();
        void saving.run();
      }}
    >
      {!skill && (
        <TextField
          label={t.name}
          value={title}
          onValue={value => write({ title: value })}
          hint={name || t.nameHint}
          error={isUnnamed ? t.nameLetters : null}
        />
      )}
      <TextField
        label={t.when}
        value={written.description}
        onValue={description => write({ description })}
        hint={t.whenHint}
      />
      <TextArea
        label={t.instructions}
        rows={14}
        value={written.instructions}
        onValue={value => write({ instructions: value })}
      />
      {!skill && known.length > 0 && (
        <div className="ConnectorBody-line">
          <span>{t.belongs}</span>
          <Select
            label={t.belongs}
            value={chosen}
            options={[{ value: FOR_ALL, label: t.everywhere }, ...known]}
            onValue={setChosen}
          />
        </div>
      )}
      {/* What is wrong with such a name stands at its field. */}
      {!isEmpty &&
        !isUnnamed &&
        issues.map(issue => (
          <Notice key={issue} kind="warning">
            {issueWords(issue, t)}
          </Notice>
        ))}
      {check.unsupportedFields.length > 0 && <small>{t.unsupported(check.unsupportedFields.join(', '))}</small>}
      {(isHomeless || isDeep) && <Notice kind="warning">{isHomeless ? t.folderElsewhere : t.folderDeeper}</Notice>}
      <NotSaved refusal={saving.refusal} isNew={digest === null} />
      <div className="ConnectorBody-buttons">
        <Button
          kind="primary"
          type="submit"
          busy={saving.isBusy}
          disabled={isEmpty || issues.length > 0 || isDeep || (place?.kind === 'bound' && folder === null)}
        >
          {t.save}
        </Button>
        {draft && (
          <Button kind="quiet" onClick={() => setDraft(null)}>
            {t.discard}
          </Button>
        )}
        {!skill && !draft && <ImportFolder of={of} />}
      </div>
    </form>
  );
}

interface Saved {
  success: true;
  /** Null where Core doesn't tell. */
  digest: string | null;
}

/** After a write: the text is kept for the next edit, under the digest that Core now has. A project's lies in its folder. */
function finished(
  answer: Awaited<ReturnType<typeof writeSkill>>,
  { scope, name, skillMarkdown: markdown }: SkillWriteRequestV1,
  keep: (text: { digest: string; markdown: string }) => void,
): Saved | Refusal {
  if (isRefusal(answer)) {
    const payload = 'payload' in answer ? answer.payload : null;
    const [issue] = readKernelSkillInvalidIssues(payload);
    return { ...answer, success: false, ...(issue && { code: issue }) };
  }
  const saved = skillCatalog.get().answer?.skills.find(({ record: one, location }) => {
    return one.name === name && one.origin !== 'builtin' && location.kind === 'core';
  });
  if (saved && scope === 'user') keep({ digest: saved.record.digest, markdown });
  return { success: true, digest: (scope === 'user' && saved?.record.digest) || null };
}

function NotSaved({ refusal, isNew }: { refusal: Refusal | null; isNew: boolean }) {
  const t = useWords(skillsWords);
  if (!refusal) return null;
  const isTaken = isOutdated(refusal) || codeOf(refusal) === 'skill_exists';
  const code = isTaken ? (isNew ? 'skill_exists' : 'skill_changed') : (refusal.code ?? '');
  return (
    <Refused refusal={refusal} known={Object.hasOwn(skillsWords, code) && issueWords(code, t)}>
      {t.notSaved}
    </Refused>
  );
}

/** A folder that somebody made elsewhere, with all its files. */
function ImportFolder({ of }: { of: unknown }) {
  const t = useWords(skillsWords);
  const input = useRef<HTMLInputElement>(null);
  const [typed, setTyped] = useState('');
  const [, keep] = useTypedValue('skill', typed, keptText, null);
  const importing = useAction(async (files: readonly File[]): Promise<Saved | Refusal> => {
    const read = await readFolder(files);
    if ('code' in read) return { success: false, ...read };
    setTyped(read.name);
    const [issue] = checkKernelSkillMarkdown({ markdown: read.skillMarkdown, dirName: read.name }).issues;
    if (issue) return { success: false, code: issue };
    const request = buildKernelSkillWriteRequest({ scope: 'user', ...read, imported: true });
    if (!request.ok) return { success: false, code: request.code };
    const saved = finished(await writeSkill(request.body), request.body, keep);
    if (!isRefusal(saved)) dropView(VIEW, of);
    return saved;
  });
  return (
    <>
      <Button kind="quiet" busy={importing.isBusy} onClick={() => input.current?.click()}>
        {t.importFolder}
      </Button>
      <input
        ref={input}
        type="file"
        hidden
        multiple
        webkitdirectory={''}
        onChange={event => {
          const files = [...(event.target.files ?? [])];
          event.target.value = '';
          if (files.length > 0) void importing.run(files);
        }}
      />
      <NotSaved refusal={importing.refusal} isNew />
    </>
  );
}

const MAX_READ = 2 * 1024 * 1024;

/** The texts of a skill's folder, or why it is none. */
async function readFolder(chosen: readonly File[]) {
  const files = chosen
    .map(file => ({ file, path: (file.webkitRelativePath || `skill/${file.name}`).split('/') }))
    // What systems leave in folders is no part of a skill.
    .filter(({ path }) => !path.slice(1).some(name => name.startsWith('.')));
  if (files.reduce((sum, { file }) => sum + file.size, 0) > MAX_READ) return { code: 'skill_too_large' };
  const decoder = new TextDecoder('utf-8', { fatal: true });
  const texts: { path: string; content: string }[] = [];
  for (const { file, path } of files) {
    try {
      texts.push({ path: path.slice(1).join('/'), content: decoder.decode(await file.arrayBuffer()) });
    } catch {
      return { code: 'notText' };
    }
  }
  const main = texts.find(({ path }) => path === 'SKILL.md');
  if (!main) return { code: 'notText' };
  return { name: files[0]?.path[0] ?? '', skillMarkdown: main.content, files: texts.filter(one => one !== main) };
}
