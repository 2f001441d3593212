import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from '../design/Button.tsx';
import { Nothing } from '../page/Answered.tsx';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { describeError, withoutRepeats } from './errorReports.ts';
import { errorWords } from './errorWords.ts';

const report = withoutRepeats(one => api.reportRendererError(one));

export interface ErrorBoundaryProps {
  /** Where in the window it happened, for the log. */
  scope: string;
  /** Another value tries again: another conversation may well be shown. */
  about?: unknown;
  /** For a small part: what stands there in the place of the notice. */
  instead?: ReactNode;
  children: ReactNode;
}

/** A part of the script, or its styles. This page never asks for it again. */
const NOT_LOADED = /dynamically imported module|preload CSS/;

/** Keeps a fault in one part of the window from taking the others with it. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { failed: number }> {
  override state = { failed: 0 };
  #failures = 0;
  #lacksScript = false;

  static getDerivedStateFromError = () => ({ failed: 1 });

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    this.#failures++;
    this.#lacksScript = NOT_LOADED.test(String(error));
    report({
      kind: 'boundary',
      scope: this.props.scope,
      ...describeError(error),
      ...(componentStack && { componentStack }),
    });
  }

  override componentDidUpdate({ about }: ErrorBoundaryProps) {
    if (about !== this.props.about && this.state.failed) this.#again();
  }

  #again = () => this.setState({ failed: 0 });

  #onAgain = () => (this.#failures > 1 || this.#lacksScript ? location.reload() : this.#again());

  override render() {
    if (!this.state.failed) return this.props.children;
    if (this.props.instead !== undefined) return this.props.instead;
    return <Failed again={this.#onAgain} />;
  }
}

function Failed({ again }: { again: () => void }) {
  const t = useWords(errorWords);
  return (
    <div role="alert" data-fault>
      <Nothing title={t.failed} action={<Button onClick={again}>{t.again}</Button>}>
        {t.failedAbout}
      </Nothing>
    </div>
  );
}
