import {Component, type ReactNode} from "react";

export interface ErrorBoundaryProps {
  /** Rendered instead of the children after one of them threw. `reset` mounts them again. */
  readonly fallback: (error: unknown, reset: () => void) => ReactNode;
  /** A change clears the error. Unlike `key`, it does not remount children that are working. */
  readonly resetKey?: string;
  readonly children: ReactNode;
}

interface ErrorBoundaryState {
  readonly failure: {readonly error: unknown} | null;
  readonly resetKey?: string;
}

export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = {failure: null, resetKey: this.props.resetKey};

  static getDerivedStateFromError(error: unknown) {
    return {failure: {error}};
  }

  static getDerivedStateFromProps({resetKey}: ErrorBoundaryProps, state: ErrorBoundaryState) {
    return resetKey === state.resetKey ? null : {failure: null, resetKey};
  }

  override render(): ReactNode {
    const {failure} = this.state;
    if (!failure) return this.props.children;
    return this.props.fallback(failure.error, () => this.setState({failure: null}));
  }
}
