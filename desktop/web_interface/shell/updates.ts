import { texts } from "../texts/catalogue";
import { type Backend, follow } from "./backend";
import { Store } from "./store";

export interface Release {
  releaseId: string;
  version: string;
  sizeBytes: number;
  notes: string;
}

export interface UpdateStatus {
  state: "disabled" | "checking" | "current" | "available" | "downloading" | "installing" | "error";
  miningBlocked: boolean;
  error?: string | null;
  release?: Release | null;
}

interface State {
  status: UpdateStatus | null;
  asking: boolean;
  failure: string | null; // why the last request failed: a word or a sentence
}

const sentences: Record<string, string> = texts.updates.failures;
const sentenceOf = (rejection: unknown) => {
  if (typeof rejection !== "string") return sentences.failed;
  if (Object.hasOwn(sentences, rejection)) return sentences[rejection];
  return /^\w+$/.test(rejection) ? sentences.failed : rejection; // an unknown word, or a sentence
};

export class Updates extends Store<State> {
  constructor(private readonly backend: Backend | null) {
    super({ status: null, asking: false, failure: null });
    if (backend === null) return;
    const hear = (status: UpdateStatus) => this.set({ status });
    void follow(backend, "desktop-update-status", "desktop_update_status", hear);
  }

  get error(): string {
    const failure = this.state.failure ?? this.state.status?.error;
    return failure ? sentenceOf(failure) : "";
  }

  check() {
    return this.request("desktop_update_check", {}, (status) => this.set({ status }));
  }

  install({ releaseId }: Release) {
    return this.request("desktop_update_install", { releaseId }, () => {});
  }

  private async request(command: string, args: object, done: (status: UpdateStatus) => void) {
    if (this.state.asking) return;
    this.set({ asking: true, failure: null });
    try {
      done(await this.backend!.call<UpdateStatus>(command, args));
    } catch (rejection) {
      this.set({ failure: sentenceOf(rejection) });
    } finally {
      this.set({ asking: false });
    }
  }
}
