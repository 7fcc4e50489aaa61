import { shellTexts } from "./shell_texts";
import { vaultTexts } from "./vault_texts";

// All that the user reads, but for the errors.
export const texts = { ...shellTexts, ...vaultTexts };
