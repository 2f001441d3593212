import { useEffect } from 'react';
import { type KernelSkillEntry, parseKernelSkillPathLabel } from '../../../core-adapter/mcp/skillRecords.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { PlusIcon, SparkIcon } from '../../design/icons.tsx';
import { Row } from '../../design/Rows.tsx';
import { Switch } from '../../design/Switch.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { openView } from '../../page/openView.ts';
import { isAddedApart, useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import type { Language } from '../../state/settings.ts';
import { listed } from '../../words/joined.ts';
import { type Spoken, useLanguage, useWords } from '../../words/useWords.ts';
import '../catalog/List.css';
import { Many } from '../catalog/Many.tsx';
import { openOne, useIsOpen } from '../catalog/openOne.ts';
import { keyOf, skillCatalog, titleOf, useSkillSwitches } from './skills.ts';
import { skillsWords } from './skillsWords.ts';

type T = Spoken<typeof skillsWords>;

/** What stands in the way of a skill, as "the program “pictures”". */
export const missingOf = ({ readiness }: KernelSkillEntry, t: T, language: Language): string =>
  listed(
    (readiness?.missing ?? []).map(({ kind, name }) =>
      /bin|program|executable/.test(kind) ? t.program(name) : t.package(name),
    ),
    language,
  );

export function SkillsCard() {
  const t = useWords(skillsWords);
  const skills = skillCatalog.use();
  const switches = useSkillSwitches();
  // What a folder is called here, for the skills that lie in one.
  const folders = useAnswer(() => api.localRunner.listBindings());
  useEffect(() => void skillCatalog.look(), []);
  if (skills.refusal?.status === 404) return null;
  const nameOf = (rootId: string) => folders.answer?.find(one => one.rootId === rootId)?.displayPath;
  const add = (
    <Button kind="quiet" size="small" icon={PlusIcon} onClick={() => openView('write-skill')}>
      {t.newSkill}
    </Button>
  );
  return (
    <section>
      <header className="CatalogList-head">
        <h2>{t.skills}</h2>
        {isAddedApart(skills, skills.answer?.skills.length === 0) && add}
      </header>
      <Refused refusal={switches.refusal}>{t.notSwitched}</Refused>
      <Answered of={skills} lines={4}>
        {({ skills: list, devices, dropped }) => (
          <>
            <Many list={list} none={t.none} action={add}>
              {skill => (
                <SkillRow
                  key={keyOf(skill)}
                  skill={skill}
                  place={placeOf(skill, t, nameOf)}
                  isOn={switches.isOn(skill.record.name)}
                  onSwitch={isOn => switches.turn(skill.record.name, isOn)}
                />
              )}
            </Many>
            <Unread
              labels={[...new Set(devices.flatMap(({ issues }) => issues.map(({ label }) => onOneLine(label))))]}
            />
            {dropped > 0 && <p className="CatalogList-note">{t.hidden(dropped)}</p>}
          </>
        )}
      </Answered>
    </section>
  );
}

const NAMED = 5;

/** Folders of the person's computers in which Core expected a skill. */
function Unread({ labels }: { labels: readonly string[] }) {
  const t = useWords(skillsWords);
  return (
    <>
      {labels.slice(0, NAMED).map(label => (
        <p key={label} className="CatalogList-note">
          {t.notRead(label)}
        </p>
      ))}
      {labels.length > NAMED && <p className="CatalogList-note">{t.moreNotRead(labels.length - NAMED)}</p>}
    </>
  );
}

export function placeOf(
  { record, location }: KernelSkillEntry,
  t: T,
  nameOf: (rootId: string) => string | undefined,
): string {
  if (record.origin === 'builtin') return t.builtIn;
  if (location.kind === 'core') return t.yours;
  const place = parseKernelSkillPathLabel(record.path, record.name);
  const folder = place?.kind === 'bound' ? nameOf(place.rootId) : undefined;
  return folder ? t.inFolder(folder) : t.onComputer;
}

interface RowProps {
  skill: KernelSkillEntry;
  place: string;
  isOn: boolean;
  onSwitch(isOn: boolean): void;
}

function SkillRow({ skill, place, isOn, onSwitch }: RowProps) {
  const t = useWords(skillsWords);
  const { record, states } = skill;
  const title = titleOf(record.name);
  const missing = missingOf(skill, t, useLanguage());
  const trouble =
    record.validation.result === 'invalid' ? t.notValid : states.includes('deps_not_ready') ? t.notReady : null;
  const about = [place, missing && t.needs(missing), record.shadowedBy && t.replaced].filter(Boolean).join(' · ');
  const isOpen = useIsOpen('skill', keyOf(skill));
  return (
    <Row
      icon={SparkIcon}
      title={title}
      about={about}
      end={trouble && <span className="CatalogList-trouble">{trouble}</span>}
      is={isOn ? undefined : 'off'}
      isShown={isOpen}
      onPress={() => openOne('skill', keyOf(skill))}
    >
      {!trouble && <Switch label={t.use(title)} checked={isOn} onChecked={onSwitch} />}
    </Row>
  );
}
