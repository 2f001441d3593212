import { useRef, useState } from 'react';
import { buildKernelMcpOAuthManualClient, kernelMcpOAuthPaths } from '../../../core-adapter/mcp/oauthRecords.ts';
import { Button } from '../../design/Button.tsx';
import { PasswordField } from '../../design/PasswordField.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { askKernel } from '../catalog/catalog.ts';
import { signWords } from './signWords.ts';

interface ManualClientProps {
  issuer: string | null;
  /** What the service wants to know of this application. */
  redirectUri: string | null;
  onSaved(): void;
}

/** For a service that does not let applications register themselves. */
export function ManualClient({ issuer: known, redirectUri, onSaved }: ManualClientProps) {
  const t = useWords(signWords);
  const common = useWords(commonWords);
  const [typed, setTyped] = useState({ issuer: known ?? '', clientId: '', clientSecret: '' });
  const { issuer, clientId, clientSecret } = typed;
  const latest = useRef(typed);
  latest.current = typed;
  const body = buildKernelMcpOAuthManualClient(typed);
  const saving = useAction(() => askKernel(kernelMcpOAuthPaths.client(), 'PUT', body));
  return (
    <form
      className="ConnectorBody-form"
      onSubmit={async event => {
        event.preventDefault();
        // Until it is kept the secret stays: another press would save the rest without it. So does what is typed meanwhile.
        if ((await saving.run()) && latest.current === typed) onSaved();
      }}
    >
      <p>{t.registerByHand}</p>
      {redirectUri && <code>{redirectUri}</code>}
      <TextField label={t.issuer} value={issuer} onValue={next => setTyped({ ...typed, issuer: next })} />
      <TextField label={t.clientId} value={clientId} onValue={next => setTyped({ ...typed, clientId: next })} />
      <PasswordField
        label={t.clientSecret}
        value={clientSecret}
        onValue={next => setTyped({ ...typed, clientSecret: next })}
        autoComplete="off"
      />
      <Refused refusal={saving.refusal}>{t.notKept}</Refused>
      <Button type="submit" size="small" busy={saving.isBusy} disabled={body === null}>
        {common.save}
      </Button>
    </form>
  );
}
