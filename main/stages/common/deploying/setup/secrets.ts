// Which of the setup's values are secret, and one way to take them out of everything that is logged, shown, sent or given to an
// agent.

import type { DeploySetup } from '../../../../../common/deploy-setup'
import { decoded } from '../../../../../common/texts'
import { masker as maskerOf } from '../../../../core/process'
import { isCredential, isPublic } from './names'

export const MASK = '«secret»'

const SHORTEST = 8
/** The same for a credential: a shorter one would hide half of every log. */
const SHORTEST_CREDENTIAL = 4

const WORDS = new Set(
  'true false null none undefined enabled disabled production prod staging development dev testing test local localhost debug info verbose warning error'.split(
    ' ',
  ),
)

/** All that a setup of any environment needs to have for it. */
export type Secretive = Omit<DeploySetup, 'dockerfile'>

/**
 * Secret is what the user has typed or the application has generated, but nothing that the setup shows anyway: its address, its
 * ports, words like "production" and "true", plain numbers.
 */
export function secretsOf(setup: Secretive): string[] {
  const isShown = shownBy(setup)
  const derived = new Set(setup.derived)
  const secrets = Object.entries(setup.env).flatMap(([name, value]) => {
    const isKey = isCredential(name) && !isPublic(name)
    // What was worked out from the setup, the compose file and the repository's example is no secret.
    const isOwn = isKey || !derived.has(name)
    const isSecret =
      isOwn && value.length >= (isKey ? SHORTEST_CREDENTIAL : SHORTEST) && !isPlain(name, value)
    return [...(isSecret ? [value] : []), ...passwordIn(value)]
  })
  return [...new Set([...secrets, ...(setup.former ?? [])])].filter(value => !isShown(value))
}

const GIVEN = /(?<![\w$-])(?:([\w-]+)=|(--?[\w-]+)\s+)(?![-$])(["']?)(.+?)\3(?=[\s;&|)]|$)/g

/** What stands in a command: "PGPASSWORD=… psql postgres://shop:…@db/shop" */
export function secretsOfCommand(command: string): string[] {
  const values = [...command.matchAll(GIVEN)].flatMap(([, variable, option = '', , value = '']) => {
    const name = (variable ?? option).replaceAll('-', '_')
    return isCredential(name) && value.length >= SHORTEST_CREDENTIAL && !isPlain(name, value) ? [value] : []
  })
  const addresses = command.match(/[a-z][a-z\d+.:-]*:\/\/[^\s'"]+/gi) ?? []
  return [...values, ...addresses.flatMap(passwordIn)]
}

const KEPT_FORMER = 50

/** A replaced password may go on opening doors, and the container that had it goes on logging. */
export function keepFormer<S extends Secretive>(before: S, now: S): S {
  const current = new Set(secretsOf({ ...now, former: [] }))
  const known = [...(before.former ?? []), ...secretsOf({ ...before, former: [] })]
  const former = [...new Set(known)].filter(value => !current.has(value))
  return former.length ? { ...now, former: former.slice(-KEPT_FORMER) } : now
}

/** What isn't hidden, whatever it is the value of: the setup itself shows it. */
function shownBy({ hostname, forwardHost, dnsTarget, compose, ports = [], containerPort }: Secretive) {
  const places = [hostname, forwardHost, dnsTarget, compose?.service].flatMap(
    place => place?.toLowerCase() ?? [],
  )
  const numbers = [containerPort, ...ports.flatMap(({ container, host }) => [container, host])].map(String)
  const words = new Set([...WORDS, ...places, ...numbers])
  return (value: string): boolean => {
    if (words.has(value.toLowerCase())) return true
    // A page of the test address; a query may have a key in it.
    const url = /^https?:/i.test(value) && URL.canParse(value) ? new URL(value) : null
    return url !== null && places.includes(url.hostname) && !url.username && !url.password && !url.search
  }
}

/** Numbers, but for a password of digits; and a value that its own name tells, as in "POSTGRES_PASSWORD=postgres". */
function isPlain(name: string, value: string): boolean {
  if (/^[\d.]+$/.test(value)) return !/(?:PASSWORD|PASSWD|SECRET|TOKEN|KEY)$/i.test(name)
  return name.toLowerCase().split('_').includes(value.toLowerCase())
}

/** "postgres://shop:PASSWORD@db/shop": programs also print it alone. */
function passwordIn(value: string): string[] {
  const [, user, password = ''] = /^[a-z][a-z\d+.:-]*:\/\/([^/:@]*):([^/]*)@/i.exec(value) ?? []
  if (password.length < SHORTEST_CREDENTIAL || password === user) return []
  return [password, decoded(password)]
}

/** Also finds them URL-encoded and escaped in JSON, and the lines of a key by themselves: a log comes line by line. */
export const masker = (secrets: readonly string[]): ((text: string) => string) =>
  maskerOf([...new Set([...secrets, ...secrets.flatMap(linesOf)].flatMap(writtenForms))], MASK)

const linesOf = (secret: string): string[] =>
  secret
    .split(/[\r\n]+/)
    .map(line => line.trim())
    .filter(line => line.length >= SHORTEST && !line.startsWith('-----'))

function writtenForms(secret: string): string[] {
  // Addresses leave some signs as they are in a password, and others in a query.
  const address = new URL('http://host')
  address.password = secret
  const query = new URLSearchParams({ secret }).toString().slice('secret='.length)
  return [secret, JSON.stringify(secret).slice(1, -1), encodeURIComponent(secret), address.password, query]
}
