// What the operator of a team's server sets in the environment. README.md says it in words.

import { z } from 'zod'
import { proxiesAt } from './http/source'
import type { ServicesOptions } from './options'

const text = z.string().trim()

const TeamSettings = z.object({
  PLOVIN_SERVICES_FOLDER: text.default('plovin-services'),
  PLOVIN_SERVICES_DATABASE: text
    .regex(/^postgres(ql)?:\/\//, 'Use the address of a PostgreSQL database.')
    .refine(
      URL.canParse,
      'This address can’t be read. Write signs such as # or / in a password as %23 or %2F.',
    )
    .optional(),
  PLOVIN_SERVICES_LISTEN: text
    .regex(/^[^:]+:\d+$/, 'Use the form host:port.')
    .refine(place => Number(place.split(':')[1]) < 65_536, 'Ports end at 65535.')
    .default('127.0.0.1:8790'),
  PLOVIN_SERVICES_ADDRESS: z
    .url({ protocol: /^https?$/, error: 'Use an address with http:// or https://.', abort: true })
    .refine(address => new URL(address).pathname === '/', 'The services need an address without a path.')
    .transform(address => new URL(address).origin)
    .optional(),
  PLOVIN_SERVICES_PROXIES: text
    .transform(places => places.split(/[\s,]+/))
    .refine(isReadable, 'Use addresses or networks, such as 203.0.113.7 or 10.0.0.0/8, with commas between.')
    .optional(),
  PLOVIN_SERVICES_MAIL_PROGRAM: text.optional(),
  PLOVIN_SERVICES_MAIL_FROM: z.email().optional(),
})

function isReadable(places: string[]): boolean {
  try {
    proxiesAt(places)
    return true
  } catch {
    return false
  }
}

/** Reads the options of a team's server. Throws with a sentence that says why when a setting can't be used. */
export function teamServer(environment: Record<string, string | undefined>): ServicesOptions {
  // A variable that is set to nothing counts as not set.
  const variables = Object.entries(environment).filter(([, value]) => value?.trim())
  const parsed = TeamSettings.safeParse(Object.fromEntries(variables))
  if (!parsed.success) {
    const problems = parsed.error.issues.map(issue => `${issue.path.join('.')}: ${issue.message}`)
    throw new Error(problems.join('\n'))
  }

  const settings = parsed.data
  const [host = '', port] = settings.PLOVIN_SERVICES_LISTEN.split(':')
  if (host === '0.0.0.0' && !settings.PLOVIN_SERVICES_ADDRESS) {
    throw new Error('PLOVIN_SERVICES_ADDRESS: Say how others reach this server.')
  }
  const program = settings.PLOVIN_SERVICES_MAIL_PROGRAM
  const from = settings.PLOVIN_SERVICES_MAIL_FROM
  if (program && !from) throw new Error('PLOVIN_SERVICES_MAIL_FROM: Mails need a sender.')

  return {
    folder: settings.PLOVIN_SERVICES_FOLDER,
    database: settings.PLOVIN_SERVICES_DATABASE,
    team: {
      host,
      port: Number(port),
      address: settings.PLOVIN_SERVICES_ADDRESS,
      proxies: settings.PLOVIN_SERVICES_PROXIES,
      mail: program && from ? { program, from } : undefined,
    },
  }
}
