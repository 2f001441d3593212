/** The colours of the window as they are now, for what draws outside its style sheets. */
import { useEffect, useState } from 'react';

const NAMES = ['text', 'muted', 'line', 'page', 'accent', 'accent-fill', 'soft', 'good', 'warning', 'danger'] as const;
export type Colours = Readonly<Record<(typeof NAMES)[number], string>> & { isDark: boolean };

let known: Colours | null = null;

function read(): Colours {
  const probe = document.createElement('span');
  document.body.append(probe);
  const colours = NAMES.map(name => {
    probe.style.color = `var(--${name})`;
    return [name, getComputedStyle(probe).color];
  });
  probe.style.color = 'light-dark(rgb(0 0 0), rgb(1 1 1))';
  const isDark = getComputedStyle(probe).color !== 'rgb(0, 0, 0)';
  probe.remove();
  return { ...Object.fromEntries(colours), isDark } as Colours;
}

export function useColours(): Colours {
  const [colours, setColours] = useState(() => (known ??= read()));
  useEffect(() => {
    const look = () => {
      const now = read();
      if (JSON.stringify(now) !== JSON.stringify(known)) known = now;
      setColours(known!);
    };
    look();
    const system = matchMedia('(prefers-color-scheme: dark)');
    const chosen = new MutationObserver(look);
    chosen.observe(document.documentElement, { attributeFilter: ['data-theme'] });
    system.addEventListener('change', look);
    return () => {
      chosen.disconnect();
      system.removeEventListener('change', look);
    };
  }, []);
  return colours;
}
