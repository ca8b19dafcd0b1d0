import { Component, type ErrorInfo, type ReactNode } from 'react';
import { toError } from '../../sdk/util/errors';

export interface RenderFailure {
  error: Error;
  componentStack?: string | null;
  /** Clears the failure, and renders the content again. */
  retry(): void;
}

export interface ErrorBoundaryProps {
  /** Logged before the error and the component stack. */
  logText: string;
  renderFailure(failure: RenderFailure): ReactNode;
  /** Stands for the content: when it changes, the new content gets a try of its own. */
  resetKey?: unknown;
  children?: ReactNode;
}

type State = Partial<Omit<RenderFailure, 'retry'>> & { resetKey?: unknown };

const NO_FAILURE = { error: undefined, componentStack: undefined };

/** Keeps a failure to render from taking the rest of the window along. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, State> {
  override state: State = {};

  static getDerivedStateFromError(failure: unknown): State {
    return { error: toError(failure) };
  }

  static getDerivedStateFromProps({ resetKey }: ErrorBoundaryProps, state: State): State | null {
    return resetKey === state.resetKey ? null : { ...NO_FAILURE, resetKey };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error(this.props.logText, error, componentStack);
    this.setState({ componentStack });
  }

  override render(): ReactNode {
    const { error, componentStack } = this.state;
    if (!error) return this.props.children;
    return this.props.renderFailure({
      error,
      componentStack,
      retry: () => this.setState(NO_FAILURE),
    });
  }
}
