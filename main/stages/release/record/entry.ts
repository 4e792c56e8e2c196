// Reads what a log, or a file of this computer, says of a release. Everybody who can write into the project's logs could have written it.
// But it goes into commands for a host, and decides where the product's address leads. So each field has a form, and an entry that breaks
// one isn't read at all.

import { z } from 'zod'
import { DEPLOY_ROUTES } from '../../../../common/deployments'
import type { DeployPlan } from '../../../deploy/steps/records'
import type { Change } from '../../../deploy/way-back/records'
import { ExtraHosts, Place, Port } from '../../common/deploying/forms'
import { RELEASED_FORMS } from '../../common/deploying/setup/fields'
import type { ReleaseEntry } from '../records'

/** Asks for a form for every field of a record. A field without one would be lost when it is read. */
type Forms<T> = { [Field in keyof T]-?: z.ZodType<T[Field]> }

const LONGEST_TEXT = 1000

/** Text that is only shown to people. */
const Text = z.string().max(LONGEST_TEXT)
/** The name of a container, a version, or the id of something at Vercel. */
const Name = z.string().regex(/^[A-Za-z\d_][\w.-]{0,199}$/)
/** For what a release doesn't have, as a container at a hosting service, or what isn't known yet. */
const NoName = z.literal('')
/** "acme/shop:1a2b3c4", "vercel:shop" */
const Image = z.string().regex(/^[A-Za-z\d][\w./:@-]{0,254}$/)
export const isImage = (name: unknown): boolean => Image.safeParse(name).success
/** The path of a file in the repository. */
const File = z.string().regex(/^(?!-|\/)(?!.*\.\.)[^\p{Cc}\\]{1,254}$/u)
const Commit = z.string().regex(/^[\da-f]{7,40}$/i)
const Id = z.int().min(0)
const Url = z.url({ protocol: /^https?$/ }).max(LONGEST_TEXT)
const Time = z.iso.datetime()

/** Where the proxy led before the first release. That may be a folder of a host as well, so a path is fine. */
const Target = z.string().regex(/^[A-Za-z\d:][\w.:/-]{0,252}$/)
const ProxyTarget = z.object({
  forwardHost: Target,
  forwardPort: Port,
  forwardScheme: z.enum(['http', 'https']).optional(),
})
const DnsRecord = z.object({ type: z.enum(['A', 'AAAA', 'CNAME']), content: Place, proxied: z.boolean() })
const KeptRecord = DnsRecord.extend({ ttl: Id.optional(), comment: z.string().nullish() })

const CHANGES = {
  container: z.object({ kind: z.literal('container'), name: Name }),
  started: z.object({ kind: z.literal('started'), name: Name }),
  stack: z.object({ kind: z.literal('stack'), name: Name }),
  proxy: z.object({
    kind: z.literal('proxy'),
    name: Place,
    before: ProxyTarget.nullable(),
    now: ProxyTarget,
  }),
  dns: z.object({ kind: z.literal('dns'), name: Place, before: KeptRecord.nullable(), now: DnsRecord }),
  alias: z.object({ kind: z.literal('alias'), name: Place, before: Name.nullable(), now: Name }),
} satisfies { [Kind in Change['kind']]: z.ZodType<Extract<Change, { kind: Kind }>> }

const AnyChange: z.ZodType<Change> = z.union(Object.values(CHANGES))

const Plan = z.object({
  deploymentId: Name,
  route: z.enum(DEPLOY_ROUTES),
  sha: Commit.nullable(),
  version: Name,
  image: Image,
  // "linux/amd64" looks like a path.
  platform: File.or(NoName),
  container: Name.or(NoName),
  hostname: Place.or(NoName),
  containerPort: Port.or(z.literal(0)),
  hostPort: Port.nullable(),
  forwardHost: Place.or(NoName),
  host: Text,
  https: z.boolean(),
  elsewhere: Place.optional(),
  dockerfile: File.or(NoName),
  compose: z
    .object({
      file: File,
      service: Name,
      project: Name,
      images: z.array(Image),
      stack: z.array(Name),
    })
    .nullable(),
  marks: z.object({ build: Text, container: Text, proxy: Text, dns: Text, smoke: Text }).optional(),
  builtOn: z.enum(['host', 'local']).optional(),
  previous: z
    .object({ container: Name, version: Name.or(NoName).nullable(), port: Port.nullable() })
    .nullable(),
  proxyId: Id.nullable(),
  mark: Name.optional(),
  tls: z.boolean().optional(),
  certId: Id.nullish(),
  vercel: z
    .object({
      teamId: Name.nullable(),
      team: Text,
      project: Name,
      projectId: Name.nullable(),
      preparedAt: Time.optional(),
      deploymentId: Name.nullable(),
      url: Place.or(NoName).nullable(),
      inspectorUrl: Url.nullable(),
      alias: Place.nullable(),
    })
    .optional(),
  githubActions: z
    .object({
      workflow: File,
      workflowId: Id.nullable(),
      runsBefore: z.array(Id).optional(),
      runId: Id.nullable(),
      runUrl: Url.nullable(),
      url: Url.nullable(),
    })
    .optional(),
  migrations: z.enum(['begun', 'failed']).optional(),
  alone: z.boolean().optional(),
  restarted: z.array(Text).optional(),
  changes: z.array(AnyChange),
  tookOver: z.array(AnyChange).optional(),
} satisfies Forms<DeployPlan>)

const Entry = z.object({
  plan: Plan,
  config: z.object({
    ...RELEASED_FORMS,
    defaultDnsTarget: Place.nullable(),
    // `keptEntry` never writes it down. Whatever stands here all the same mustn't be run on a host.
    migrationCommand: z.null().catch(null),
    dnsTargetFrom: z.enum(['setup', 'test', 'proxy', 'host', 'route']),
    autoHostPorts: z.tuple([Port, Port]),
  } satisfies Forms<ReleaseEntry['config']>),
  applied: z
    .object({
      env: Text,
      names: z.array(z.string().regex(/^[A-Za-z_]\w*$/)),
      extraHosts: ExtraHosts,
      mapping: z
        .string()
        .regex(/^[\d:,]*$/)
        .nullable(),
    })
    .nullable(),
  redeploy: z.boolean(),
  called: Text.nullable(),
} satisfies Forms<ReleaseEntry>)

/** Null: it isn't a whole entry, or that of another deployment. */
export function entryIn(written: unknown, deploymentId: string): ReleaseEntry | null {
  const { data } = Entry.safeParse(written)
  return data?.plan.deploymentId === deploymentId ? data : null
}

/**
 * The entry as it is written into logs and files. It goes without the command that runs the migrations, since that may have a password in
 * it. The sealed setup has the command.
 */
export const keptEntry = (entry: ReleaseEntry): ReleaseEntry => ({
  ...entry,
  config: { ...entry.config, migrationCommand: null },
})
