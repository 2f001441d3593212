import { useState } from 'react';
import { kernelMcpPaths } from '../../../core-adapter/mcp/paths.ts';
import {
  type KernelMcpPrompt,
  readKernelMcpPrompts,
  readKernelMcpRenderedPrompt,
} from '../../../core-adapter/mcp/serverLogs.ts';
import { asSeen, onOneLine } from '../../../shared/shownText.ts';
import { outbox } from '../../chat/state/stores.ts';
import { Button } from '../../design/Button.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Coming, Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { markPlace } from '../../page/markPlace.ts';
import { startNewChat } from '../../page/newChat.ts';
import { isComing, useAnswer } from '../../page/useAnswer.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import { useWords } from '../../words/useWords.ts';
import { askKernel, readKernel } from '../catalog/catalog.ts';
import { oneWords } from './oneWords.ts';

/** Messages that a connector offers to start from. Where it has none, nothing stands here. */
export function Prompts({ serverId, project }: { serverId: string; project: string | null }) {
  const t = useWords(oneWords);
  const asked = useAnswer(() => readKernel(kernelMcpPaths.prompts(serverId, project), readKernelMcpPrompts), serverId);
  const { answer } = asked;
  if (isComing(asked)) return <Coming />;
  if (!answer || answer.length === 0) return null;
  return (
    <section>
      <h3>{t.messages}</h3>
      {answer.map(prompt => (
        <Prompt key={prompt.name} serverId={serverId} project={project} prompt={prompt} />
      ))}
    </section>
  );
}

interface PromptProps {
  serverId: string;
  project: string | null;
  prompt: KernelMcpPrompt;
}

function Prompt({ serverId, project, prompt }: PromptProps) {
  const t = useWords(oneWords);
  const [typed, setTyped] = useState<Readonly<Record<string, string>>>({});
  const filling = useAction(async () => {
    const given = Object.fromEntries(Object.entries(typed).filter(([, value]) => value !== ''));
    const body = { name: prompt.name, arguments: given, projectId: project };
    return part(askKernel(kernelMcpPaths.renderPrompt(serverId), 'POST', body), it =>
      readKernelMcpRenderedPrompt(it.payload),
    );
  });
  const isComplete = prompt.arguments.every(({ name, required }) => !required || typed[name]);
  return (
    <form
      className="ConnectorBody-form"
      onSubmit={async event => {
        event.preventDefault();
        const isStillHere = markPlace();
        const message = await filling.run();
        if (!message) return;
        // The person reads it before it is sent, so it holds nothing that isn't seen. What they had begun stays above it.
        const text = asSeen(message.text);
        const begun = outbox.textOf(NEW_CHAT).trim();
        outbox.write(NEW_CHAT, begun === '' ? text : `${begun}\n\n${text}`);
        if (isStillHere()) startNewChat();
      }}
    >
      <p>{onOneLine(prompt.description ?? prompt.name)}</p>
      {prompt.arguments.map(({ name, description }) => (
        <TextField
          key={name}
          label={onOneLine(name)}
          value={typed[name] ?? ''}
          onValue={value => setTyped({ ...typed, [name]: value })}
          hint={description}
        />
      ))}
      <Refused refusal={filling.refusal}>{t.notRendered}</Refused>
      <Button type="submit" size="small" busy={filling.isBusy} disabled={!isComplete}>
        {t.useMessage}
      </Button>
    </form>
  );
}
