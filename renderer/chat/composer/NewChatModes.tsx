import { Menu as Base } from '@base-ui/react/menu';
import { useAnswer } from '../../page/useAnswer.ts';
import { autoSettings } from '../../permissions/permissionAuto.ts';
import { modesBeside, type PermissionMode, permissionModes } from '../../permissions/permissionMode.ts';
import { permissionWords } from '../../permissions/permissionWords.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { ChoiceRow } from './ChoiceRow.tsx';

/** How far VeskBrell decides by itself in the chat that begins; nothing where Core doesn't offer it. */
export function NewChatModes() {
  const t = useWords(permissionWords);
  const { answer } = useAnswer(autoSettings);
  const chosen = useStore(permissionModes.newChat, held => held.mode);
  if (!answer) return null;
  const { defaultMode } = answer;
  return (
    <Base.Group>
      <Base.GroupLabel className="ModelMenu-label">{t.withSteps}</Base.GroupLabel>
      <Base.RadioGroup
        value={chosen ?? defaultMode}
        onValueChange={(mode: PermissionMode) => permissionModes.chooseForNew(mode === defaultMode ? null : mode)}
      >
        {modesBeside(defaultMode).map(mode => (
          <ChoiceRow key={mode} value={mode} label={t[mode]} />
        ))}
      </Base.RadioGroup>
    </Base.Group>
  );
}

export function NewChatModeName({ id, mode }: { id: string; mode: PermissionMode }) {
  const t = useWords(permissionWords);
  return <span id={id}>· {t[mode]}</span>;
}
