import { useEffect } from 'react';
import { Answered } from '../../page/Answered.tsx';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useWords } from '../../words/useWords.ts';
import '../one/ConnectorBody.css';
import { chatTools } from './chatToolsOffer.ts';
import { toolsOfChat } from './tools.ts';
import { toolsWords } from './toolsWords.ts';

/** What the assistant can use in one chat, and why something is missing there. */
export function ChatTools({ of }: ViewProps) {
  const t = useWords(toolsWords);
  const chat = String(of);
  const tools = useAnswer(() => toolsOfChat(chat), chat);
  const isOff = tools.refusal?.status === 404;
  useEffect(() => {
    if (isOff) chatTools.set({ isOff });
  }, [isOff]);
  if (isOff) return <div className="ConnectorBody">{t.notTold}</div>;
  return (
    <div className="ConnectorBody">
      <Answered of={tools} lines={6}>
        {list =>
          list.length === 0 ? (
            <p>{t.noneFound}</p>
          ) : (
            <ul className="ConnectorTools">
              {list.map(({ name, title, description, available, reason }) => (
                <li key={name}>
                  <span>
                    {title ?? name}
                    {description && <small>{description}</small>}
                  </span>
                  {!available && <small>{reason === 'not_granted' ? t.not_granted : t.notHere}</small>}
                </li>
              ))}
            </ul>
          )
        }
      </Answered>
    </div>
  );
}
