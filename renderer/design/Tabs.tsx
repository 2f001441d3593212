import { Tabs as Base } from '@base-ui/react/tabs';
import type { ReactNode } from 'react';
import './Tabs.css';

export interface TabsProps<V extends string> {
  label: string;
  value: V;
  onValue(value: V): void;
  tabs: readonly { value: V; label: string }[];
  /** What belongs to the chosen tab. */
  children: ReactNode;
}

export const Tabs = <V extends string>({ label, value, onValue, tabs, children }: TabsProps<V>) => (
  <Base.Root value={value} onValueChange={next => onValue(next as V)}>
    <Base.List className="Tabs" aria-label={label}>
      {tabs.map(tab => (
        <Base.Tab key={tab.value} value={tab.value} className="Tabs-tab">
          {tab.label}
        </Base.Tab>
      ))}
    </Base.List>
    <Base.Panel value={value} className="Tabs-panel">
      {children}
    </Base.Panel>
  </Base.Root>
);
