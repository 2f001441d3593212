import { useState } from 'react';
import { wordsOfCommand } from '../../../core-adapter/mcp/configCreate.ts';
import { Button } from '../../design/Button.tsx';
import { FormDialog } from '../../design/FormDialog.tsx';
import { TextField } from '../../design/TextField.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { openHome, openView } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { programWords } from './programWords.ts';

/** Lets the project's own server run where the run has worked, and shows what it serves. */
export function StartServer({ runId }: { runId: string }) {
  const t = useWords(programWords);
  const [isOpen, setOpen] = useState(false);
  const [command, setCommand] = useState('');
  const [folder, setFolder] = useState('');
  const words = wordsOfCommand(command);
  const starting = useAction(async () => {
    const home = openHome();
    const served = await operationAnswer(api.localRunner.startDevServerPreview(runId, words, folder.trim()));
    if ('previewId' in served) {
      const { previewId, projectId, rootId } = served;
      setOpen(false);
      openView('preview', { previewId, projectId, rootId }, home);
    }
    return served;
  });
  return (
    <>
      <Button size="small" onClick={() => setOpen(true)}>
        {t.serve}
      </Button>
      <FormDialog
        open={isOpen}
        onClose={() => setOpen(false)}
        title={t.serveTitle}
        about={t.serveAbout}
        verb={t.serveVerb}
        isWhole={words.length > 0}
        onSend={() => starting.run()}
      >
        <TextField label={t.command} value={command} onValue={setCommand} placeholder="npm run dev" autoFocus />
        <TextField label={t.inFolder} value={folder} onValue={setFolder} />
        <Refused refusal={starting.refusal}>{t.notServed}</Refused>
      </FormDialog>
    </>
  );
}
