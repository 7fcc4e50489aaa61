import { ReactNode, useEffect, useId, useRef } from "react";
import { Icon, IconName } from "../icons/icon";
import { texts } from "../texts/catalogue";

// A button that is disabled while it has the focus keeps it: from there the user goes on later.
function useDisabled(disabled = false) {
  const ref = useRef<HTMLButtonElement>(null);
  const holds = disabled && ref.current !== null && document.activeElement === ref.current;
  return { ref, disabled: disabled && !holds, "aria-disabled": holds || undefined };
}

interface ButtonProps {
  kind?: "primary" | "secondary" | "quiet";
  type?: "button" | "submit";
  disabled?: boolean;
  pressed?: boolean;
  expanded?: boolean;
  wide?: boolean;
  autoFocus?: boolean;
  onClick?: () => void;
  children: ReactNode;
}

export function Button({ kind = "secondary", type = "button", wide, ...props }: ButtonProps) {
  const { autoFocus, disabled, pressed, expanded, onClick, children } = props;
  return (
    <button
      {...useDisabled(disabled)}
      className={`button ${kind}${wide ? " wide" : ""}`}
      type={type}
      autoFocus={autoFocus}
      aria-pressed={pressed}
      aria-expanded={expanded}
      onClick={disabled ? undefined : onClick}
    >
      {children}
    </button>
  );
}

interface IconButtonProps {
  icon: IconName;
  name: string;
  disabled?: boolean;
  onClick: () => void;
  children?: ReactNode;
}

export function IconButton({ icon, name, disabled, onClick, children }: IconButtonProps) {
  return (
    <button
      {...useDisabled(disabled)}
      className="icon-button"
      type="button"
      aria-label={name}
      title={name}
      onClick={disabled ? undefined : onClick}
    >
      <Icon name={icon} />
      {children}
    </button>
  );
}

// A label above what it names. `note` is read with it.
export function Field({
  label,
  note,
  children,
}: {
  label: string;
  note?: string;
  children: ReactNode;
}) {
  return (
    <label className="field">
      <span className="label">{label}</span>
      {children}
      {note && <span className="note">{note}</span>}
    </label>
  );
}

// A long address or identifier that is only read. Its lines are shown whole.
export function AddressText({ name, text, rows }: { name?: string; text: string; rows: number }) {
  return (
    <div className="address">
      <textarea className="identifier" aria-label={name} readOnly rows={rows} value={text} />
    </div>
  );
}

interface CheckboxProps {
  label: string;
  note?: string;
  name?: string;
  checked?: boolean;
  disabled?: boolean;
  onChange?: (checked: boolean) => void;
}

export function Checkbox({ label, note, name, checked, disabled, onChange }: CheckboxProps) {
  return (
    <label className="choice">
      <input
        type="checkbox"
        name={name}
        checked={checked}
        disabled={disabled}
        onChange={onChange && (({ target }) => onChange(target.checked))}
      />
      <span>
        {label}
        {note && <span className="note">{note}</span>}
      </span>
    </label>
  );
}

export function Disclosure({ title, children }: { title: string; children: ReactNode }) {
  return (
    <details className="disclosure">
      <summary>
        <Icon name="chevronRight" />
        {title}
      </summary>
      <div>{children}</div>
    </details>
  );
}

const SIGNS = {
  error: "circleAlert",
  notice: "check",
  warning: "triangleAlert",
} as const;

// One line that tells how something went.
export function MessageLine({
  kind,
  text,
  onDismiss,
  children,
}: {
  kind: keyof typeof SIGNS;
  text: string;
  onDismiss?: () => void;
  children?: ReactNode; // what there is to say beyond one sentence
}) {
  return (
    <div className={`message-line ${kind}`} role={kind === "error" ? "alert" : "status"}>
      <Icon name={SIGNS[kind]} />
      <div>
        {text}
        {children}
      </div>
      {onDismiss && <IconButton icon="x" name={texts.dismiss} onClick={onDismiss} />}
    </div>
  );
}

interface DialogProps {
  title: string;
  closeName?: string; // without it there is no button that closes it
  locked?: boolean; // cannot be closed now
  className?: string;
  onClose: () => void;
  onSubmit?: (values: FormData) => void;
  footer?: ReactNode;
  children: ReactNode;
}

// Above everything else until it is closed.
export function Dialog({ title, closeName, locked, className, footer, ...props }: DialogProps) {
  const { onClose, onSubmit, children } = props;
  const dialog = useRef<HTMLDialogElement>(null);
  const heading = useId();
  useEffect(() => {
    const element = dialog.current!;
    const before = document.activeElement;
    element.showModal();
    const first = element.querySelector<HTMLElement>("[data-focus], [type=submit]");
    (first ?? element).focus();
    return () => {
      element.close();
      const back = before?.matches(":enabled") ? before : document.querySelector("main");
      (back as HTMLElement | null)?.focus();
    };
  }, []);
  return (
    <dialog
      ref={dialog}
      tabIndex={-1}
      className={className}
      aria-labelledby={heading}
      onCancel={(event) => {
        event.preventDefault();
        if (!locked) onClose();
      }}
    >
      <form
        onSubmit={(event) => {
          event.preventDefault();
          if (!locked) onSubmit?.(new FormData(event.currentTarget));
        }}
      >
        <header>
          <h2 id={heading}>{title}</h2>
          {closeName && (
            <IconButton icon="x" name={closeName} disabled={locked} onClick={onClose} />
          )}
        </header>
        <div className="body">{children}</div>
        {footer && <footer>{footer}</footer>}
      </form>
    </dialog>
  );
}
