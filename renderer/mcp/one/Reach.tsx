import { useState } from 'react';
import { kernelMcpEgressFromText, kernelMcpEgressText } from '../../../core-adapter/mcp/managedInstall.ts';
import { kernelMcpRegistryPaths } from '../../../core-adapter/mcp/paths.ts';
import type { McpConfigListEntryV1 } from '../../../core-adapter/mcp/serverConfig.ts';
import { Button } from '../../design/Button.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { askKernel, connectorChange, entryIn } from '../catalog/catalog.ts';
import { connectorsWords } from '../catalog/connectorsWords.ts';
import { oneWords } from './oneWords.ts';

/** What was typed of the sites that a program may reach, and what of it can't be used. */
export function egressOf(typed: string) {
  const { egress, invalid } = kernelMcpEgressFromText(typed);
  // Core takes no ports of this computer.
  if (egress.mode !== 'loopback') return { egress, invalid };
  return { egress: { mode: 'denied' as const }, invalid: [...invalid, kernelMcpEgressText(egress)] };
}

/** Which sites a program that Core installed may reach. */
export function Reach({ entry }: { entry: McpConfigListEntryV1 }) {
  const t = useWords(oneWords);
  const common = useWords(commonWords);
  const more = useWords(connectorsWords);
  const reachOf = ({ config }: McpConfigListEntryV1) => kernelMcpEgressText(config.egress ?? { mode: 'denied' });
  const now = reachOf(entry);
  const [typed, setTyped] = useState(now);
  const { egress, invalid } = egressOf(typed);
  const saving = useAction(() =>
    connectorChange(askKernel(kernelMcpRegistryPaths.runtimeSettings(entry.endpointId), 'PUT', { egress }), held => {
      const there = entryIn(held, entry);
      return there !== null && reachOf(there) === kernelMcpEgressText(egress);
    }),
  );
  const isTyped = typed.trim() !== now;
  const isChanged = isTyped && (invalid.length > 0 || kernelMcpEgressText(egress) !== now);
  return (
    <form
      className="ConnectorBody-form"
      onSubmit={event => {
        event.preventDefault();
        if (isChanged && invalid.length === 0) void saving.run();
      }}
    >
      <TextField
        label={t.reach}
        value={typed}
        onValue={setTyped}
        spellCheck={false}
        hint={saving.answer && !isChanged ? t.reachSaved : t.reachAbout}
        error={isTyped && invalid.length > 0 ? t.notUsed(invalid.join(', ')) : null}
      />
      <Refused refusal={saving.refusal}>{more.notSwitched}</Refused>
      {isChanged && (
        <Button type="submit" busy={saving.isBusy} disabled={invalid.length > 0}>
          {common.save}
        </Button>
      )}
    </form>
  );
}
