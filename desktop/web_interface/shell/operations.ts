import { sentenceOf } from "../texts/errors";
import { Store } from "./store";

// Several things for which there is one reason.
export interface Reasoned {
  reason: string;
  names: string[];
}

interface State {
  busy: boolean;
  error: string;
  notice: string;
  details: Reasoned[]; // of the error
}

const NOTHING = { error: "", notice: "", details: [] };

// Runs what the user has asked for, one thing at a time, and keeps what there is to say about it.
export class Operations extends Store<State> {
  constructor() {
    super({ ...NOTHING, busy: false });
  }

  // Whether it ran to its end.
  async run(operation: () => Promise<void>): Promise<boolean> {
    if (this.state.busy) return false;
    this.set({ ...NOTHING, busy: true });
    try {
      await operation();
      return true;
    } catch (rejection) {
      this.set({ ...NOTHING, error: sentenceOf(rejection) });
      return false;
    } finally {
      this.set({ busy: false });
    }
  }

  tell(notice: string) {
    this.set({ notice });
  }

  complain(error: string, details: Reasoned[] = []) {
    this.set({ error, details });
  }

  dismiss() {
    this.set(NOTHING);
  }
}
