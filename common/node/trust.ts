// Lets every connection of this process trust what the computer trusts, such as a company's own authority: Node.js by itself
// knows only those that came with it. Whatever still isn't trusted is named in the error.

import { existsSync, readFileSync, statSync } from 'node:fs'
import tls, { type SecureContextOptions, TLSSocket } from 'node:tls'

/** Where Linux keeps the certificates of all authorities that it trusts, by distribution. */
const LINUX_FILES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
]

type Env = Record<string, string | undefined>

/**
 * Counts for all connections from here on. Programs that this process starts get it by their environment, if they run on Node.js and the
 * user has set nothing else there.
 */
export function trustSystem(env: Env = process.env): void {
  const file = [env.SSL_CERT_FILE, ...LINUX_FILES].find(file => file && existsSync(file))
  // Node.js reads this variable when it starts. A package's settings.env is only read after that, so a file that it names is added here.
  const extraFile = env.NODE_EXTRA_CA_CERTS
  if (file) env.NODE_EXTRA_CA_CERTS ??= file
  env.NODE_USE_SYSTEM_CA ??= '1'

  let authorities: string[] = []
  /** When the files were changed, as of the last time that they were read. Null: they never were. */
  let changeWhenRead: string | null = null
  // Whoever is refused may install the authority while the application is open, and try again. That is only noticed by these files:
  // what macOS and Windows trust isn't read again for it.
  const lastChangeOfFiles = () =>
    [file, extraFile].map(each => each && statSync(each, { throwIfNoEntry: false })?.mtimeMs).join()

  const { createSecureContext } = tls
  Object.assign(tls, {
    createSecureContext(options?: SecureContextOptions) {
      const secureContext = createSecureContext(options)
      if (options?.ca) return secureContext
      const lastChange = lastChangeOfFiles()
      if (lastChange !== changeWhenRead) {
        authorities = unknownToNode([
          ...(file ? certificatesIn(file) : ofSystem()),
          ...certificatesIn(extraFile),
        ])
        changeWhenRead = lastChange
      }
      for (const certificate of authorities) secureContext.context.addCACert(certificate)
      return secureContext
    },
  })

  // The error of a refused certificate doesn't say whose it is. When the connection is closed, that can still be read.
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

/** The certificates that macOS and Windows trust. Before version 22.15, Node.js can't tell. */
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
