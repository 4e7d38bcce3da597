/** Whom the main process believes when a server says who it is: everybody whom this system trusts, and no switch beside it. */
import { createSecureContext, getCACertificates, type SecureContext } from 'node:tls';

let context: SecureContext | undefined;

/** Made at the first use: it reads hundreds of certificates. */
export const systemAuthorities = (): SecureContext =>
  (context ??= createSecureContext({
    ca: [...new Set([...getCACertificates('default'), ...getCACertificates('system')])],
  }));
