import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';
import './InSight.css';

/** A line that is cut by a pixel hides nothing. */
const SLACK = 4;

/** What a person decides by. Where it is longer than its place, a word says so: nobody agrees to what they never saw. */
export function InSight({ id, className = '', children }: { id?: string; className?: string; children: ReactNode }) {
  const t = useWords(frameWords);
  const place = useRef<HTMLDivElement>(null);
  const [rest, setRest] = useState<'none' | 'below' | 'seen'>('none');
  useLayoutEffect(() => {
    const { current: shown } = place;
    if (!shown) return;
    const look = () => {
      const { scrollHeight, clientHeight, scrollTop } = shown;
      const isLong = scrollHeight - clientHeight > SLACK;
      setRest(!isLong ? 'none' : scrollHeight - clientHeight - scrollTop > SLACK ? 'below' : 'seen');
    };
    const sizes = new ResizeObserver(look);
    for (const one of [shown, shown.firstElementChild!]) sizes.observe(one);
    shown.addEventListener('scroll', look);
    look();
    return () => {
      sizes.disconnect();
      shown.removeEventListener('scroll', look);
    };
  }, []);
  return (
    <div className={`InSight ${className}`}>
      <div className="InSight-place" ref={place} id={id}>
        <div>{children}</div>
      </div>
      {/* Its place stays once all was seen, and the buttons below theirs. */}
      {rest !== 'none' && (
        <p className="InSight-more" data-rest={rest}>
          {t.moreBelow}
        </p>
      )}
    </div>
  );
}
