/** The exceptions that a mailbox behind a company's own certificate or proxy needs. */
import { parsePemCertificates } from '../../shared/accountTrust.ts';
import { FieldNote, Select, TextField } from '../design/Field.tsx';
import type { ProxyFields } from './accountForm.ts';
import type { FormPartProps } from './ServerFieldset.tsx';

/**
 * 'none' exists only in the form. For the configuration, proxyOf turns it into no proxy entry at
 * all.
 */
const PROXIES = [
  { value: 'none', label: 'No proxy' },
  { value: 'socks5', label: 'SOCKS5' },
  { value: 'http_connect', label: 'HTTP CONNECT' },
];

/**
 * With 'none' chosen the proxy's fields are not drawn, but their text stays in the form, unchecked
 * and unsent, and is back when a kind is chosen again.
 */
export function TrustFields({ form, faults, isReadOnly, onChange }: FormPartProps) {
  const { proxy } = form;
  // The inner spread matters: a change of kind alone must keep the host, port and login.
  const changeProxy = (part: Partial<ProxyFields>) => onChange({ ...form, proxy: { ...proxy, ...part } });
  // The name doubles as the key into faults, so a fault under 'proxy.port' shows at the control of
  // that name.
  const proxyField = (field: 'host' | 'port' | 'username' | 'password') => ({
    name: `proxy.${field}`,
    value: proxy[field],
    error: faults[`proxy.${field}`],
    readOnly: isReadOnly,
    autoComplete: 'off',
    spellCheck: false,
    // The port stays text while it is typed. Only proxyOf makes it a number, after portFault has
    // accepted it.
    onChange: (event: { target: HTMLInputElement }) => changeProxy({ [field]: event.target.value }),
  });
  return (
    <div className="tavren-trust">
      <div className="tavren-field">
        <label className="tavren-field-label" htmlFor="account-custom-ca">
          Trust a custom certificate authority
        </label>
        <textarea
          id="account-custom-ca"
          className="tavren-input tavren-certificates"
          name="customCa"
          rows={3}
          value={form.customCa}
          placeholder="-----BEGIN CERTIFICATE-----"
          spellCheck={false}
          readOnly={isReadOnly}
          aria-invalid={faults.customCa ? true : undefined}
          aria-describedby="account-custom-ca-note"
          onChange={(event) => onChange({ ...form, customCa: event.target.value })}
        />
        <FieldNote id="account-custom-ca-note" hint={certificateCount(form.customCa)} error={faults.customCa} />
      </div>
      <Select
        label="Proxy"
        options={PROXIES}
        value={proxy.kind}
        onChange={(kind) => changeProxy({ kind: kind as ProxyFields['kind'] })}
      />
      {proxy.kind !== 'none' && (
        <div className="tavren-proxy">
          <TextField label="Proxy server" {...proxyField('host')} />
          <TextField label="Port" inputMode="numeric" {...proxyField('port')} />
          <TextField label="Proxy username" {...proxyField('username')} />
          <TextField label="Proxy password" type="password" {...proxyField('password')} />
        </div>
      )}
    </div>
  );
}

function certificateCount(pem: string): string {
  // Blank text is not parsed, so an untouched field gets the general hint below.
  const parsed = pem.trim() ? parsePemCertificates(pem) : undefined;
  // Text that doesn't parse gets this hint too. Its reason comes separately, through
  // faults.customCa.
  if (!parsed?.ok) return 'Only for a mail server whose certificate your organisation issued itself.';
  // One entry for each certificate in the text, so a pasted chain of two reads "2 certificates".
  const { length } = parsed.ders;
  return `${length} certificate${length === 1 ? '' : 's'} — added to this account’s trust only`;
}
