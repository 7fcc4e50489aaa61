import { sentenceOf } from "../texts/errors";
import { Store } from "./store";

// Runs what the user has asked for, one thing at a time, and keeps what there is to say about it.
export class Operations extends Store<{ busy: boolean; error: string; notice: string }> {
  constructor() {
    super({ busy: false, error: "", notice: "" });
  }

  // Whether it ran to its end.
  async run(operation: () => Promise<void>): Promise<boolean> {
    if (this.state.busy) return false;
    this.set({ busy: true, error: "", notice: "" });
    try {
      await operation();
      return true;
    } catch (rejection) {
      this.set({ error: sentenceOf(rejection), notice: "" });
      return false;
    } finally {
      this.set({ busy: false });
    }
  }

  tell(notice: string) {
    this.set({ notice });
  }

  complain(error: string) {
    this.set({ error });
  }

  dismiss() {
    this.set({ error: "", notice: "" });
  }
}
