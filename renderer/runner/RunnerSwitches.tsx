import { Card } from '../design/Card.tsx';
import { Answered } from '../page/Answered.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { FileSwitch, HostSwitch, isOnIn, useNextStart } from './RunnerSwitch.tsx';
import { switchWords } from './switchWords.ts';

const { localRunner } = api;

/** What this computer lets the Runner do. */
export function RunnerSwitches() {
  const t = useWords(switchWords);
  const settings = useAnswer(() => localRunner.getSettings());
  const { notice, changed, startedAt } = useNextStart();
  return (
    <Card title={t.title}>
      <Answered of={settings} lines={4}>
        {of => (
          <>
            <HostSwitch name="agentDispatch" of={of} label={t.dispatch} about={t.dispatchAbout} />
            <HostSwitch name="keepAliveOnQuit" of={of} label={t.keepAlive} about={t.keepAliveAbout} />
            {/* Other systems have no such scripts. */}
            {api.platform === 'darwin' && (
              <HostSwitch name="appScript" of={of} label={t.scripts} about={t.scriptsAbout} onChanged={changed} />
            )}
          </>
        )}
      </Answered>
      <FileSwitch
        label={t.network}
        about={t.networkAbout}
        read={() => isOnIn(localRunner.getNetworkSettings(), ({ defaultOutbound: on, active }) => ({ on, active }))}
        write={on => localRunner.setNetworkDefaultOutbound(on)}
        onChanged={changed}
        startedAt={startedAt}
      />
      <FileSwitch
        label={t.mcp}
        about={t.mcpAbout}
        read={() => isOnIn(localRunner.getMcpChannelSettings(), ({ localChannel: on, active }) => ({ on, active }))}
        write={on => localRunner.setMcpLocalChannel(on)}
        onChanged={changed}
        startedAt={startedAt}
      />
      {notice}
    </Card>
  );
}
