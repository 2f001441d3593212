import { useState } from 'react';
import type { McpConfigListEntryV1 } from '../../../core-adapter/mcp/serverConfig.ts';
import { Button } from '../../design/Button.tsx';
import { PasswordField } from '../../design/PasswordField.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { giveKey, isOfAnotherComputer, keysOf, useThisComputer } from '../catalog/catalog.ts';
import { oneWords } from './oneWords.ts';

export interface KeyFieldProps {
  endpointId: string;
  credential: McpConfigListEntryV1['credentials'][number];
}

/** The keys that a connector needs. Their values can be given, and never be seen. */
export function Keys({ entry, isMissing }: { entry: McpConfigListEntryV1; isMissing(ref: string): boolean }) {
  const t = useWords(oneWords);
  const isAway = isOfAnotherComputer(entry, useThisComputer());
  const keys = keysOf(entry);
  if (keys.length === 0) return null;
  return (
    <section>
      <h3>{t.keys}</h3>
      {keys.map(credential => {
        const { ref, store, target } = credential;
        // Typed here it would lie where nobody looks for it.
        if (store === 'keychain' && isAway) {
          return (
            <div key={ref} className="ConnectorBody-line">
              <span>
                {target.name}
                <small>{t.keyOfAnother}</small>
              </span>
            </div>
          );
        }
        return (
          <KeyField
            key={ref}
            endpointId={entry.endpointId}
            // Core can't look into the keychain.
            credential={store === 'keychain' && isMissing(ref) ? { ...credential, configured: false } : credential}
          />
        );
      })}
    </section>
  );
}

export function KeyField({ endpointId, credential }: KeyFieldProps) {
  const t = useWords(oneWords);
  const common = useWords(commonWords);
  const { ref, target, store, configured } = credential;
  const [isOpen, setOpen] = useState(false);
  const [value, setValue] = useState('');
  const saving = useAction((given: string) => giveKey(endpointId, ref, given));
  const isThere = configured !== false || saving.answer !== null;
  if (isThere && !isOpen && !saving.isBusy) {
    return (
      <div className="ConnectorBody-line">
        <span>
          {target.name}
          <small>{t.keyThere}</small>
        </span>
        <Button size="small" onClick={() => setOpen(true)}>
          {t.replaceKey}
        </Button>
      </div>
    );
  }
  return (
    <form
      className="ConnectorBody-form"
      onSubmit={async event => {
        event.preventDefault();
        // It has no business in the page once it is on its way.
        setValue('');
        setOpen(false);
        if (!(await saving.run(value))) setOpen(true);
      }}
    >
      <PasswordField
        label={t.key(target.name)}
        value={value}
        onValue={next => {
          setValue(next);
          // What is typed while another one is saved wants to be saved as well.
          setOpen(true);
        }}
        autoComplete="off"
        hint={store === 'keychain' ? t.keyHere : t.keyCore}
      />
      <Refused refusal={saving.refusal}>
        {saving.refusal?.code === 'keychain_value_unsupported' ? t.keyUnfit : t.keyNotKept}
      </Refused>
      <Button type="submit" busy={saving.isBusy} disabled={value === ''}>
        {common.save}
      </Button>
    </form>
  );
}
