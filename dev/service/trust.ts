import tls from 'node:tls'

const trusted = new Set<string>()
const { createSecureContext } = tls

/**
 * Makes this process trust a certificate, in both `fetch` and `https`, until the returned function is called. Child
 * processes get it through NODE_EXTRA_CA_CERTS, which Node reads only at start-up.
 */
export function trustCertificate(certificate: string): () => void {
  trusted.add(certificate)
  tls.createSecureContext = options => {
    const secure = createSecureContext(options)
    for (const extra of trusted) secure.context.addCACert(extra)
    return secure
  }
  return () => {
    trusted.delete(certificate)
    if (trusted.size === 0) tls.createSecureContext = createSecureContext
  }
}
