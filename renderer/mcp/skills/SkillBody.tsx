import type { KernelSkillEntry } from '../../../core-adapter/mcp/skillRecords.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { SparkIcon } from '../../design/icons.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Skeleton } from '../../design/Skeleton.tsx';
import { Switch } from '../../design/Switch.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { dropView, openView } from '../../page/openView.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { labelled } from '../../words/joined.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { Facts, type FactsProps } from '../catalog/Facts.tsx';
import '../one/ConnectorBody.css';
import { Tile } from '../catalog/Tile.tsx';
import { missingOf } from './SkillsCard.tsx';
import {
  copySkill,
  isRemovable,
  keyOf,
  removeSkill,
  skillCatalog,
  titleOf,
  useSkill,
  useSkillSwitches,
} from './skills.ts';
import { skillsWords } from './skillsWords.ts';

/** One skill: when it is used, what it needs, and what can be done with it. */
export function SkillBody({ of }: ViewProps) {
  const t = useWords(skillsWords);
  const { answer } = skillCatalog.use();
  const skill = useSkill(of);
  if (!skill) return <div className="ConnectorBody">{answer ? <p>{t.gone}</p> : <Skeleton lines={4} />}</div>;
  return <One key={keyOf(skill)} skill={skill} />;
}

function One({ skill }: { skill: KernelSkillEntry }) {
  const t = useWords(skillsWords);
  const { record, editable } = skill;
  const { name, description, requires, validation } = record;
  const title = titleOf(name);
  const switches = useSkillSwitches();
  const language = useLanguage();
  const missing = missingOf(skill, t, language);
  const rows: FactsProps['rows'] = [
    [t.lies, record.path],
    [t.wants, [...requires.bins, ...requires.python, ...requires.node].join(', ')],
    [t.tools, record.allowedToolsHint.join(', ')],
    [t.worksWith, record.compatibility],
    [t.license, record.license],
    [t.notSupported, record.unsupportedFields.join(', ')],
  ];
  return (
    <div className="ConnectorBody">
      <header>
        <Tile id={name} icon={SparkIcon} />
        <div>
          <h2>{title}</h2>
          <p>{name}</p>
        </div>
      </header>
      <p>{onOneLine(description)}</p>
      {missing && <Notice kind="warning">{labelled(t.notReady, t.needs(missing), language)}</Notice>}
      {validation.issues.map(issue => (
        <Notice key={issue} kind="warning" code={issue}>
          {issueWords(issue, t)}
        </Notice>
      ))}
      {record.shadowedBy && <Notice>{t.replaced}</Notice>}
      <Facts rows={rows} />
      <div className="ConnectorBody-line">
        <span>{t.use(title)}</span>
        <Switch label={t.use(title)} checked={switches.isOn(name)} onChecked={isOn => switches.turn(name, isOn)} />
      </div>
      <Refused refusal={switches.refusal}>{t.notSwitched}</Refused>
      {record.origin === 'builtin' && <CopyToProject name={name} />}
      <div className="ConnectorBody-buttons">
        {editable && <Button onClick={() => openView('write-skill', keyOf(skill))}>{t.edit}</Button>}
        {isRemovable(skill) && <Remove skill={skill} />}
      </div>
    </div>
  );
}

export const issueWords = (issue: string, t: Readonly<Record<string, unknown>>): string =>
  String(typeof t[issue] === 'string' ? t[issue] : t['otherIssue']);

function Remove({ skill }: { skill: KernelSkillEntry }) {
  const t = useWords(skillsWords);
  const { name } = skill.record;
  const removing = useAction(() => removeSkill(skill));
  async function remove() {
    const isWanted = await api.dialog.confirmChoice({
      message: t.removeAsk(titleOf(name)),
      detail: t.removeAbout,
      confirmLabel: t.remove,
      destructive: true,
    });
    if (isWanted && (await removing.run())) dropView('skill', keyOf(skill));
  }
  return (
    <>
      <Button kind="quiet" busy={removing.isBusy} onClick={() => void remove()}>
        {t.remove}
      </Button>
      <Refused refusal={removing.refusal}>{t.notRemoved}</Refused>
    </>
  );
}

/** A skill of VeskBrell's own can be changed in a project, once it lies there. */
function CopyToProject({ name }: { name: string }) {
  const t = useWords(skillsWords);
  const folders = useAnswer(() => api.localRunner.listBindings());
  const copying = useAction((bindingId: string) => copySkill(name, bindingId));
  const known = (folders.answer ?? []).flatMap(({ workspaceBindingId: id, displayPath: label }) =>
    id === null ? [] : [{ id, label }],
  );
  async function choose() {
    const id = await api.contextMenu.popup(known);
    if (id !== null) await copying.run(id);
  }
  if (known.length === 0) return null;
  return (
    <div className="ConnectorBody-form">
      <Button busy={copying.isBusy} onClick={() => void choose()}>
        {t.copyTo}
      </Button>
      {copying.answer && <Notice kind="good">{t.copied}</Notice>}
      <Refused refusal={copying.refusal}>{t.notCopied}</Refused>
    </div>
  );
}
