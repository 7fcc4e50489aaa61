import { ReactNode, useEffect } from "react";
import { Button, Checkbox, Field } from "../shell/controls";
import { OperationNotice } from "../shell/notices";
import type { Operations } from "../shell/operations";
import { useStore } from "../shell/store";
import { texts } from "../texts/catalogue";
import type { ApprovalDevice, DeviceStatus } from "./approval_device";
import { AllowanceField, DeviceFields, IdentifierField } from "./vault_dialog";

function ledgerText({ enrolled, ledger }: DeviceStatus): string {
  if (!enrolled) return texts.noReleaserEnrollment;
  if (ledger?.state === "revoked") return texts.releaserRevoked;
  if (ledger?.state !== "active") return texts.releaserLedgerUnavailable;
  return ledger.remaining > 0
    ? texts.attemptsRemaining(ledger.remaining)
    : texts.allowanceExhausted;
}

const numberOf = (values: FormData, name: string) => Number(values.get(name));
const textOf = (values: FormData, name: string) => String(values.get(name)).trim();

export function ApprovalDeviceView({
  device,
  operations,
}: {
  device: ApprovalDevice;
  operations: Operations;
}) {
  const { status, owner, refilled } = useStore(device);
  const { busy } = useStore(operations);
  useEffect(() => {
    device.follow();
    return () => device.unfollow();
  }, [device]);
  const running = !!status?.address;
  return (
    <main id="releaser" className="rows" tabIndex={-1} aria-labelledby="view-title">
      <h1 id="view-title">{texts.releaser}</h1>
      <OperationNotice operations={operations} />
      <Row title={texts.myReleasers}>
        <h3>{texts.localReleaser}</h3>
        <Checkbox
          label={texts.runReleaser}
          checked={running}
          disabled={busy}
          onChange={(enabled) => device.setRunning(enabled)}
        />
        {running && (
          <>
            <p>{texts.named(texts.releaserAddress, status.address!)}</p>
            <p className="identifier">
              {texts.named(texts.releaserIdentifier, status.identifier ?? "")}
            </p>
            <p role="status">{ledgerText(status)}</p>
            {!status.enrolled && (
              <Request
                submit={texts.allowEnrollment}
                busy={busy}
                onSubmit={(values) =>
                  device.authorize(textOf(values, "owner"), numberOf(values, "allowance"))
                }
              >
                <IdentifierField name="owner" label={texts.ownerIdentifier} />
                <AllowanceField />
              </Request>
            )}
          </>
        )}
      </Row>
      <Row title={texts.ownerControls}>
        <div>
          <Button disabled={busy} onClick={() => device.showOwner()}>
            {texts.showOwnerIdentifier}
          </Button>
          {owner && <p className="identifier">{texts.named(texts.ownerIdentifier, owner)}</p>}
        </div>
        <Request
          submit={texts.refillAllowance}
          busy={busy}
          onSubmit={(values) =>
            device.refill(numberOf(values, "current"), numberOf(values, "additional"))
          }
        >
          <CountField
            name="current"
            label={texts.currentAllowance}
            value={status?.ledger?.allowance ?? refilled}
          />
          <CountField name="additional" label={texts.additionalAllowance} />
        </Request>
        <Request
          submit={texts.revokeSafe}
          busy={busy}
          note={texts.revokeLimits}
          onSubmit={(values) => device.revoke(String(values.get("label")))}
        >
          <Field label={texts.safeName}>
            <input name="label" required maxLength={120} autoComplete="off" />
          </Field>
        </Request>
        <Request
          submit={texts.verifyReleaser}
          busy={busy}
          onSubmit={(values) =>
            device.verify(textOf(values, "address"), textOf(values, "identifier"))
          }
        >
          <DeviceFields />
        </Request>
      </Row>
    </main>
  );
}

function Row({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="row" aria-label={title}>
      <h2>{title}</h2>
      <div>{children}</div>
    </section>
  );
}

function Request({
  submit,
  busy,
  note,
  onSubmit,
  children,
}: {
  submit: string;
  busy: boolean;
  note?: string;
  onSubmit: (values: FormData) => void;
  children: ReactNode;
}) {
  return (
    <form
      className="request"
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit(new FormData(event.currentTarget));
      }}
    >
      {children}
      <Button type="submit" disabled={busy}>
        {submit}
      </Button>
      {note && <p className="note">{note}</p>}
    </form>
  );
}

// A new value from the device replaces what stands in the field.
function CountField({ name, label, value = 2 }: { name: string; label: string; value?: number }) {
  return (
    <Field label={label}>
      <input key={value} name={name} type="number" required min={1} defaultValue={value} />
    </Field>
  );
}
