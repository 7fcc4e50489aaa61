import { useSyncExternalStore } from "react";

// What a part of the interface knows, apart from how it is shown.
export class Store<State extends object> {
  private readonly watchers = new Set<() => void>();

  constructor(public state: State) {}

  readonly watch = (watcher: () => void) => {
    this.watchers.add(watcher);
    return () => void this.watchers.delete(watcher);
  };

  protected set(change: Partial<State>) {
    this.state = { ...this.state, ...change };
    this.watchers.forEach((watcher) => watcher());
  }
}

export function useStore<State extends object>(store: Store<State>): State {
  return useSyncExternalStore(store.watch, () => store.state);
}
