// Decides which values of a setup are secret, and hides them in everything that is logged, shown, sent or given to an agent.

import type { DeploySetup } from '../../../../../common/deploy-setup'
import { decoded } from '../../../../../common/texts'
import { masker as maskerOf } from '../../../../core/process'
import { isCredential, isPublic } from './names'

export const MASK = '«secret»'

/** In characters. Shorter values aren't hidden, since they stand in half of all lines of a log. */
const SHORTEST = 8
/** In characters. From this length on, a value is hidden when its variable's name says that it is a credential. */
const SHORTEST_CREDENTIAL = 4

/** Values that are never secret. */
const WORDS = new Set(
  'true false null none undefined enabled disabled production prod staging development dev testing test local localhost debug info verbose warning error'.split(
    ' ',
  ),
)

/** The fields of a setup that matter here. The setups of both environments have them. */
export type Secretive = Omit<DeploySetup, 'dockerfile'>

/**
 * All secret values of a setup. Secret is what the user has typed or the application has generated, but not what the
 * setup shows anyway, as its address and its ports, nor words like "production" and plain numbers.
 */
export function secretsOf(setup: Secretive): string[] {
  const isShown = shownValues(setup)
  const derived = new Set(setup.derived)
  const secrets = Object.entries(setup.env).flatMap(([name, value]) => {
    const isKey = isCredential(name) && !isPublic(name)
    // The other derived values come from the setup, the compose file or the repository's example, where everybody can
    // read them.
    const mayBeSecret = isKey || !derived.has(name)
    const isSecret =
      mayBeSecret && value.length >= (isKey ? SHORTEST_CREDENTIAL : SHORTEST) && !isPlain(name, value)
    return [...(isSecret ? [value] : []), ...passwordIn(value)]
  })
  return [...new Set([...secrets, ...(setup.former ?? [])])].filter(value => !isShown(value))
}

/** A variable or an option of a command, with its value: "NAME=value", "--option value" */
const COMMAND_VALUE = /(?<![\w$-])(?:([\w-]+)=|(--?[\w-]+)\s+)(?![-$])(["']?)(.+?)\3(?=[\s;&|)]|$)/g

/** The secrets in a command, as in "PGPASSWORD=… psql postgres://shop:…@db/shop" */
export function secretsOfCommand(command: string): string[] {
  const values = [...command.matchAll(COMMAND_VALUE)].flatMap(([, variable, option = '', , value = '']) => {
    const name = (variable ?? option).replaceAll('-', '_')
    return isCredential(name) && value.length >= SHORTEST_CREDENTIAL && !isPlain(name, value) ? [value] : []
  })
  const addresses = command.match(/[a-z][a-z\d+.:-]*:\/\/[^\s'"]+/gi) ?? []
  return [...values, ...addresses.flatMap(passwordIn)]
}

/** So many replaced secrets are remembered. */
const KEPT_FORMER = 50

/**
 * Has a changed setup remember the secrets that it no longer has. They have to stay hidden: an old password may still
 * be valid, and the running container may still log it.
 */
export function keepFormer<S extends Secretive>(oldSetup: S, newSetup: S): S {
  const current = new Set(secretsOf({ ...newSetup, former: [] }))
  const earlier = [...(oldSetup.former ?? []), ...secretsOf({ ...oldSetup, former: [] })]
  const former = [...new Set(earlier)].filter(value => !current.has(value))
  return former.length ? { ...newSetup, former: former.slice(-KEPT_FORMER) } : newSetup
}

/**
 * Makes a function that tells whether the setup shows a value anyway. Such a value isn't hidden, whichever variable has
 * it.
 */
function shownValues({ hostname, forwardHost, dnsTarget, compose, ports = [], containerPort }: Secretive) {
  const places = [hostname, forwardHost, dnsTarget, compose?.service].flatMap(
    place => place?.toLowerCase() ?? [],
  )
  const numbers = [containerPort, ...ports.flatMap(({ container, host }) => [container, host])].map(String)
  const words = new Set([...WORDS, ...places, ...numbers])
  return (value: string): boolean => {
    if (words.has(value.toLowerCase())) return true
    // A page of the product's own address. With a query it counts as secret, since that may have a key in it.
    const url = /^https?:/i.test(value) && URL.canParse(value) ? new URL(value) : null
    return url !== null && places.includes(url.hostname) && !url.username && !url.password && !url.search
  }
}

/**
 * Whether the value is no secret by itself: a number, unless it is a password, or a word of its own name, as in
 * "POSTGRES_PASSWORD=postgres".
 */
function isPlain(name: string, value: string): boolean {
  if (/^[\d.]+$/.test(value)) return !/(?:PASSWORD|PASSWD|SECRET|TOKEN|KEY)$/i.test(name)
  return name.toLowerCase().split('_').includes(value.toLowerCase())
}

/** The password in an address, as "postgres://shop:PASSWORD@db/shop". Programs also print it without the address. */
function passwordIn(value: string): string[] {
  const [, user, password = ''] = /^[a-z][a-z\d+.:-]*:\/\/([^/:@]*):([^/]*)@/i.exec(value) ?? []
  if (password.length < SHORTEST_CREDENTIAL || password === user) return []
  return [password, decoded(password)]
}

/**
 * Makes a function that hides these secrets in a text. It also finds them URL-encoded or escaped for JSON, and each
 * line of a key by itself, since logs come line by line.
 */
export function masker(secrets: readonly string[]): (text: string) => string {
  const withLines = [...secrets, ...secrets.flatMap(linesOf)]
  return maskerOf([...new Set(withLines.flatMap(writtenForms))], MASK)
}

const linesOf = (secret: string): string[] =>
  secret
    .split(/[\r\n]+/)
    .map(line => line.trim())
    .filter(line => line.length >= SHORTEST && !line.startsWith('-----'))

/** All ways in which the secret may be written. */
function writtenForms(secret: string): string[] {
  // In the password of an address, other signs are encoded than in a query.
  const address = new URL('http://host')
  address.password = secret
  const query = new URLSearchParams({ secret }).toString().slice('secret='.length)
  return [secret, JSON.stringify(secret).slice(1, -1), encodeURIComponent(secret), address.password, query]
}
