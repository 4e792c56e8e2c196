// Lets every connection of this process trust what the computer trusts, such as a company's own authority: Node.js by itself
// knows only those that came with it. Whatever still isn't trusted is named in the error.

import { existsSync, readFileSync, statSync } from 'node:fs'
import tls, { type SecureContextOptions, TLSSocket } from 'node:tls'

/** Where Linux has them, by distribution. */
const FILES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
]

const QUIETLY = { throwIfNoEntry: false } as const

type Env = Record<string, string | undefined>

/** Counts from here on, also for programs that are started: as far as they run on Node.js, and the user has set nothing else. */
export function trustSystem(env: Env = process.env): void {
  const file = [env.SSL_CERT_FILE, ...FILES].find(file => file && existsSync(file))
  // Node.js itself has looked at this before a package's settings were read.
  const extra = env.NODE_EXTRA_CA_CERTS
  if (file) env.NODE_EXTRA_CA_CERTS ??= file
  env.NODE_USE_SYSTEM_CA ??= '1'

  let authorities: string[] = []
  let readAt: string | null = null
  // Whoever is refused installs the authority while the application is open, and tries again.
  const changedAt = () => [file, extra].map(each => each && statSync(each, QUIETLY)?.mtimeMs).join()
  const { createSecureContext } = tls
  Object.assign(tls, {
    createSecureContext(options?: SecureContextOptions) {
      const secureContext = createSecureContext(options)
      if (options?.ca) return secureContext
      const lastChange = changedAt()
      if (lastChange !== readAt) {
        authorities = unknownToNode([...(file ? certificatesIn(file) : ofSystem()), ...certificatesIn(extra)])
        readAt = lastChange
      }
      for (const certificate of authorities) secureContext.context.addCACert(certificate)
      return secureContext
    },
  })

  const { destroy } = TLSSocket.prototype
  TLSSocket.prototype.destroy = function (error) {
    const code = codeOf(error)
    if (error && isCertificateProblem(code)) {
      const isUnknown = /SELF_SIGNED|UNABLE_TO/.test(code ?? '')
      error.message =
        nameOf(this) + (isUnknown ? ', which isn’t trusted on this computer' : `: ${error.message}`)
    }
    return destroy.call(this, error)
  }
}

/** On macOS and Windows. Before version 22.15, Node.js can't tell. */
const ofSystem = (): string[] =>
  (tls as { getCACertificates?: (which: 'system') => string[] }).getCACertificates?.('system') ?? []

function certificatesIn(file: string | undefined): string[] {
  try {
    const text = file ? readFileSync(file, 'utf8') : ''
    return text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? []
  } catch (error) {
    console.warn(`[plovin] ${(error as Error).message}`)
    return []
  }
}

function unknownToNode(certificates: string[]): string[] {
  const plain = (certificate: string) => certificate.replace(/\s/g, '')
  const builtIn = new Set(tls.rootCertificates.map(plain))
  return [...new Set(certificates)].filter(certificate => !builtIn.has(plain(certificate)))
}

function nameOf(socket: TLSSocket): string {
  const { subject, issuer } = socket.getPeerCertificate()
  return `certificate “${subject?.CN ?? 'without a name'}” by “${issuer?.CN ?? issuer?.O ?? 'nobody'}”`
}

/** "DEPTH_ZERO_SELF_SIGNED_CERT", "ERR_TLS_CERT_ALTNAME_INVALID", "UNABLE_TO_VERIFY_LEAF_SIGNATURE" */
export const isCertificateProblem = (code: string | null): boolean =>
  /CERT|SELF_SIGNED|UNABLE_TO_VERIFY|UNABLE_TO_GET_ISSUER|ALTNAME/.test(code ?? '')

/** "ECONNREFUSED": what lies below "fetch failed". */
export const codeOf = (error: unknown): string | null => causeOf(error)?.code ?? null

/** Which certificate nobody trusts, else null. */
export function certificateProblem(error: unknown): string | null {
  const cause = causeOf(error)
  return cause && isCertificateProblem(cause.code) ? cause.message : null
}

function causeOf(error: unknown): { code: string; message: string } | null {
  const { code, message, cause } = (error ?? {}) as { code?: unknown; message?: unknown; cause?: unknown }
  if (typeof code === 'string') return { code, message: String(message) }
  return cause ? causeOf(cause) : null
}
