// What is likely behind an address that doesn't answer as it should, for whoever has to mend it.

import { StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { setupName } from '../steps/text'
import { type HttpCheckResult, isCloudflareCircle } from './http-check'

/**
 * The entries for 525 and 526 have to end with their "retrying …" clause: in production
 * smokeCauses replaces everything from that word on. There is no entry for 527, which leaves the
 * user with the message alone.
 */
const CLOUDFLARE_CAUSES: Record<number, string> = {
  520: 'Nginx Proxy Manager answered Cloudflare with something it couldn’t read (an empty or broken response).',
  521: 'Nginx Proxy Manager refused Cloudflare’s connection: it’s down, or a firewall blocks Cloudflare’s addresses.',
  522: 'Cloudflare timed out connecting to Nginx Proxy Manager: a firewall drops Cloudflare’s addresses, or the DNS target is wrong.',
  523: 'Cloudflare can’t reach the DNS target: it doesn’t resolve, or it isn’t Nginx Proxy Manager’s public address.',
  524: 'The app took over 100 seconds to answer through Cloudflare.',
  525: 'Cloudflare reaches Nginx Proxy Manager over HTTPS (SSL mode Full/Strict) and the proxy host has no certificate for the name: retrying from step 5 issues one.',
  526: 'The proxy host’s certificate isn’t valid for Cloudflare (expired, self-signed or for another name): retrying from step 5 issues a new one.',
}

/** Stands in for "retrying …" in production: while people are using it, no certificate is issued for it. */
const BY_HAND = 'add one there (SSL Certificates), then retry.'

/** A page didn't answer as it should. */
export class FailedPath extends Error {
  /**
   * Keeps the whole result, since smokeTest reads its `transient` to decide on another try, and
   * explainFailure needs its status, trouble and headers afterwards.
   */
  constructor(
    readonly path: string,
    readonly result: HttpCheckResult,
  ) {
    // No message yet: explainFailure words it once the retries are over.
    super()
  }
}

/** The error that the user gets to see. */
export function explainFailure({ path, result }: FailedPath, context: StepContext): StepError {
  const { status, error } = result
  const atCloudflare = status !== null && status >= 520 && status <= 527
  // A null status leaves only the check's own reason, as in "GET / failed: too many redirects".
  // With a status the number is enough: "GET / answered 522 (from Cloudflare)".
  const message =
    status === null
      ? `GET ${path} failed: ${error}`
      : `GET ${path} answered ${status}${atCloudflare ? ' (from Cloudflare)' : ''}`
  return new StepError(message, smokeCauses(result, context), {
    status,
    ...(atCloudflare && { toolId: 'cloudflare' }),
  })
}

/**
 * Goes from the narrow cases to the broad one: silence, Cloudflare's own statuses, the proxy's,
 * then whatever the app may have said itself. Moved up, the last case would swallow the others.
 */
function smokeCauses(result: HttpCheckResult, context: StepContext): string[] {
  const { forwardHost, hostPort, container } = context.plan
  const { status } = result
  if (status === null) return causesOfSilence(result, context)
  if (status >= 520 && status <= 527) {
    const cause = CLOUDFLARE_CAUSES[status]
    if (!cause) return []
    // In production, 525 thus ends with "no certificate for the name: add one there (SSL
    // Certificates), then retry." Causes without "retrying" stay as they are.
    return [context.environment === 'production' ? cause.replace(/retrying .*/, BY_HAND) : cause]
  }
  // 503 isn't among them, although http-check counts it as transient: it gets the advice about the
  // app's log below.
  if (status === 502 || status === 504) {
    return [
      `Nginx Proxy Manager can’t reach ${forwardHost}:${hostPort}: a firewall between them blocks it.`,
      'The forward host is wrong for the proxy’s network (environment setup → Forward host).',
    ]
  }
  // A 304, or a redirect without a location, fails the check too, but nothing is known about its
  // cause.
  if (status < 400) return []
  return [
    `The app answers ${status} at this path: its log on the host says why (docker logs ${container}).`,
    `The path changed: update the smoke paths in the ${setupName(context)}.`,
  ]
}

/** Why there was no answer at all. */
function causesOfSilence(result: HttpCheckResult, context: StepContext): string[] {
  // Often undefined, as after a timeout, a refused connection or a chain of redirects between
  // different pages: then the last return decides.
  const { trouble } = result
  if (trouble === 'name') {
    return [
      'The DNS record is new and hasn’t reached every resolver yet: retry in a minute.',
      'The name points elsewhere (see the DNS step).',
    ]
  }
  if (trouble === 'certificate') {
    return [
      `Nginx Proxy Manager has no certificate for this name: add one there, or serve it through Cloudflare’s proxy (${setupName(context)}).`,
    ]
  }
  if (trouble === 'circle') {
    const atCloudflare =
      'Cloudflare reaches Nginx Proxy Manager over HTTP (SSL mode Flexible), which sends it on to HTTPS, for ever: set the mode to Full (Cloudflare → SSL/TLS), or take “Force SSL” from the proxy host.'
    // The app's own redirect stays on the list even behind Cloudflare, because the cf-ray header
    // shows only that Cloudflare passed the answer on, not who began the circle.
    return [
      ...(isCloudflareCircle(result) ? [atCloudflare] : []),
      'The app forces HTTPS and doesn’t know that visitors have it already: it must trust the proxy’s X-Forwarded-Proto.',
    ]
  }
  return context.environment === 'production'
    ? ['The production name doesn’t reach the proxy yet (DNS), or the proxy can’t reach the container.']
    : []
}
