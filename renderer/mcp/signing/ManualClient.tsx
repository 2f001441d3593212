import { useState } from 'react';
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
  const [issuer, setIssuer] = useState(known ?? '');
  const [clientId, setClientId] = useState('');
  const [clientSecret, setClientSecret] = useState('');
  const body = buildKernelMcpOAuthManualClient({ issuer, clientId, clientSecret });
  const saving = useAction(() => askKernel(kernelMcpOAuthPaths.client(), 'PUT', body));
  return (
    <form
      className="ConnectorBody-form"
      onSubmit={async event => {
        event.preventDefault();
        // It has no business in the page once it is on its way.
        setClientSecret('');
        if (await saving.run()) onSaved();
      }}
    >
      <p>{t.registerByHand}</p>
      {redirectUri && <code>{redirectUri}</code>}
      <TextField label={t.issuer} value={issuer} onValue={setIssuer} />
      <TextField label={t.clientId} value={clientId} onValue={setClientId} />
      <PasswordField label={t.clientSecret} value={clientSecret} onValue={setClientSecret} autoComplete="off" />
      <Refused refusal={saving.refusal}>{t.notKept}</Refused>
      <Button type="submit" size="small" busy={saving.isBusy} disabled={body === null}>
        {common.save}
      </Button>
    </form>
  );
}
