import { useEffect } from 'react';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { Switch } from '../../design/Switch.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { openView } from '../../page/openView.ts';
import { useSwitches } from '../../page/useSwitches.ts';
import { useWords } from '../../words/useWords.ts';
import { longTaskTools, switchesOf, switchTool } from './tools.ts';
import { toolsWords } from './toolsWords.ts';

/** What the assistant may use while nobody watches, and the way to all it has. */
export function ToolsCard() {
  const t = useWords(toolsWords);
  const tools = longTaskTools.use();
  const switches = useSwitches(tools, {
    read: directory => Object.fromEntries(switchesOf(directory).map(({ toolId, enabled }) => [toolId, enabled])),
    save: switchTool,
  });
  useEffect(() => void longTaskTools.look(), []);
  const isOff = tools.refusal?.status === 404;
  return (
    <section>
      <header className="CatalogList-head">
        <h2>{t.tools}</h2>
        <Button kind="quiet" size="small" onClick={() => openView('tools')}>
          {t.allTools}
        </Button>
      </header>
      {!isOff && (
        <Card about={t.longTasks}>
          <Answered of={tools} lines={4}>
            {directory =>
              switchesOf(directory).map(({ toolId, description }) => {
                const words = t[toolId as 'skill.run'] ?? description;
                return (
                  <CardRow key={toolId} label={words}>
                    <Switch
                      label={words}
                      checked={switches.isOn(toolId)}
                      onChecked={isOn => switches.turn(toolId, isOn)}
                    />
                  </CardRow>
                );
              })
            }
          </Answered>
          <Refused refusal={switches.refusal}>{t.notSwitched}</Refused>
        </Card>
      )}
    </section>
  );
}
