import { Component, type ReactNode } from 'react';

export interface BoundaryProps {
  children: ReactNode;
  /** What stands in the place of what can't be drawn; `again` tries it once more. */
  instead(again: () => void): ReactNode;
  /** What is drawn: with another value it is tried again. */
  shown?: unknown;
}

/** What goes wrong while something is drawn ends here, and all around it goes on. */
export class Boundary extends Component<BoundaryProps, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError(): { failed: boolean } {
    return { failed: true };
  }

  override componentDidUpdate(before: BoundaryProps): void {
    if (this.state.failed && before.shown !== this.props.shown) this.again();
  }

  private readonly again = (): void => this.setState({ failed: false });

  override render(): ReactNode {
    return this.state.failed ? this.props.instead(this.again) : this.props.children;
  }
}
