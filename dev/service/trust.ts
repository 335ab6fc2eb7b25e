import tls from 'node:tls'

/**
 * Makes this process accept a certificate, whether it connects through `fetch` or `https`, until the returned
 * function is called. Another process learns of it through NODE_EXTRA_CA_CERTS, which Node reads only at its start.
 */
export function trustCertificate(certificate: string): () => void {
  const createSecureContext = tls.createSecureContext
  tls.createSecureContext = options => {
    const secure = createSecureContext(options)
    secure.context.addCACert(certificate)
    return secure
  }
  return () => {
    tls.createSecureContext = createSecureContext
  }
}
