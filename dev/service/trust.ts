import tls from 'node:tls'

const trusted = new Set<string>()
const { createSecureContext } = tls

/**
 * Makes this process accept a certificate, whether it connects through `fetch` or `https`, until the returned
 * function is called. Another process learns of it through NODE_EXTRA_CA_CERTS, which Node reads only at its start.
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
