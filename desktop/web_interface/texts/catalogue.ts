import { shellTexts } from "./shell_texts";
import { vaultTexts } from "./vault_texts";

// The texts of the frame, the safes and the approval device. Errors, the wallet and mining have
// texts of their own.
export const texts = { ...shellTexts, ...vaultTexts };
