/** An account's initials, and behind them the choice of its colour. */
import { Popover, Toolbar } from 'radix-ui';
import { useRef, useState, type FormEvent } from 'react';
import type { AccountId } from '../../engine/accounts.ts';
import { Button } from '../design/Button.tsx';
import { TextField } from '../design/Field.tsx';
import { moveFocus } from '../focus.ts';
import { settingsStore, settingsWriteFailureMessage, useSettings } from '../settingsStore.ts';
import { AccountAvatar } from './AccountAvatar.tsx';
import { ACCOUNT_ACCENT_PALETTE, accountAccentColor } from './accountLooks.ts';

export interface AccountColourProps {
  accountId: AccountId;
  displayName: string;
}

/**
 * The popover is controlled from here, because a colour that was kept must close it from within as
 * well as a click outside or Escape.
 */
export function AccountColour({ accountId, displayName }: AccountColourProps) {
  const [isOpen, setOpen] = useState(false);
  const contentRef = useRef<HTMLDivElement>(null);
  const name = `Colour for ${displayName}`;
  // Called by Radix when the popover opens. Cancelling the event stops Radix from placing the
  // focus itself, so that is done only once a pressed swatch was found. A custom colour that is
  // not in the palette presses none, and Radix's own choice stands.
  const beginAtCurrent = (event: Event) => {
    const current = contentRef.current?.querySelector<HTMLElement>('[aria-pressed=true]');
    if (!current) return;
    event.preventDefault();
    moveFocus(current);
  };
  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen}>
      <Popover.Trigger className="tavren-account-colour" aria-label={name} data-tooltip={name}>
        <AccountAvatar accountId={accountId} label={displayName} size={36} />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          ref={contentRef}
          className="tavren-menu tavren-colours"
          aria-label={name}
          align="start"
          sideOffset={6}
          collisionPadding={8}
          onOpenAutoFocus={beginAtCurrent}
        >
          <ColourChoice accountId={accountId} displayName={displayName} onDone={() => setOpen(false)} />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

/**
 * Radix mounts the content on opening and removes it on closing, so the draft and the fault below
 * start afresh each time.
 */
function ColourChoice({ accountId, displayName, onDone }: AccountColourProps & { onDone(): void }) {
  const { accountColors } = useSettings().settings;
  // Undefined as long as the user chose nothing; the reset button is then left out.
  const chosen = accountColors[accountId];
  // In lower case because the swatches are compared letter by letter: a stored “#0D9488” has to
  // match a palette entry “#0d9488”. The palette's own values must therefore be in lower case to
  // be marked.
  const current = accountAccentColor(accountId, accountColors).toLowerCase();
  const [custom, setCustom] = useState(chosen ?? '');
  const [fault, setFault] = useState<string>();

  /** Undefined gives the account its first colour back. */
  const keep = async (color: string | undefined) => {
    // Works on the settings handed to the function, not on those of the last drawing. The entry of
    // this account is taken out first, so leaving it out is the reset, and the colours of other
    // accounts are carried over.
    const isKept = await settingsStore.update((settings) => {
      const { [accountId]: _, ...others } = settings.accountColors;
      return { accountColors: color === undefined ? others : { ...others, [accountId]: color } };
    });
    // Closes only after the colour was kept. Otherwise the popover stays open with the reason at
    // the text field, also when a swatch was clicked.
    if (isKept) onDone();
    else setFault(settingsStore.snapshot().writeFailure ?? settingsWriteFailureMessage(undefined));
  };
  const keepCustom = (event: FormEvent) => {
    // Without this the browser would submit the form and load the page anew.
    event.preventDefault();
    // Trimmed and lowered before the test, so “ #0D9488 ” is kept as “#0d9488”. The short form
    // “#0d9” is refused, as the pattern wants exactly six digits.
    const color = custom.trim().toLowerCase();
    if (/^#[\da-f]{6}$/.test(color)) void keep(color);
    else setFault('Six hex digits after a #, like #0d9488.');
  };

  return (
    <>
      <Toolbar.Root className="tavren-swatches" aria-label="Colours">
        {ACCOUNT_ACCENT_PALETTE.map(({ name, hex }) => (
          <Toolbar.Button
            key={hex}
            aria-label={name}
            aria-pressed={hex === current}
            data-tooltip={name}
            style={{ backgroundColor: hex }}
            onClick={() => void keep(hex)}
          />
        ))}
      </Toolbar.Root>
      <form noValidate onSubmit={keepCustom}>
        <TextField
          label="Custom colour"
          aria-label={`Custom colour for ${displayName}`}
          placeholder="#0d9488"
          spellCheck={false}
          autoComplete="off"
          error={fault}
          value={custom}
          onChange={(event) => {
            setCustom(event.target.value);
            // The message was about the earlier text or attempt, so it goes with the first change.
            setFault(undefined);
          }}
        />
      </form>
      {chosen !== undefined && (
        <Button
          size="small"
          look="quiet"
          aria-label={`Reset colour for ${displayName}`}
          onClick={() => void keep(undefined)}
        >
          Reset colour
        </Button>
      )}
    </>
  );
}
