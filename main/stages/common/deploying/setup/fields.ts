// The fields of a product's deployment setup, each declared once: what is read, shown, compared with what runs and brought to
// production goes through this table, so that a new field is forgotten nowhere.

import { z } from 'zod'
import type { DeploySetup } from '../../../../../common/deploy-setup'
import type { DeployRoute } from '../../../../deploy/records'
import { shortHash } from '../../../../deploy/steps/names'
import { slowDigest } from '../../../../deploy/steps/slow-digest'
import { ExtraHosts, HostPorts, Place, Port, SmokePaths } from '../forms'
import {
  buildOnOf,
  composeOf,
  derivedOf,
  dnsTargetOf,
  dockerfileOf,
  extraHostsOf,
  forwardHostOf,
  githubActionsOf,
  hostnameOf,
  proxiedOf,
  smokePathsOf,
  variablesOf,
  vercelOf,
} from './input'
import { portsOf } from './ports'
import type { PlainFields, SetupInput, SetupView } from './records'

type Name = keyof DeploySetup
type Some = Partial<DeploySetup>
/** What a deployment is made of. "service": what a hosting service builds. */
type Part = 'build' | 'service' | 'container' | 'proxy' | 'dns' | 'smoke'

interface Field<Of extends Name> {
  /** Out of what a dialog or an agent sends; what that leaves out keeps its value. Throws a sentence for the dialog. */
  read(sent: SetupInput, stored: DeploySetup | null, isHosted: boolean): DeploySetup[Of]
  /** To people and agents: never a variable's value. */
  show: Of extends keyof PlainFields ? 'plain' : (setup: DeploySetup) => Partial<SetupView>
  /** In the form of an agent's answer: what it suggests must be of this kind. Null: it suggests none, or the conversation asks for it. */
  agents: string | number | boolean | string[] | null
  /** The parts that are done again for another value, and what counts there. */
  marks: { [In in Part]?: (value: DeploySetup[Of], setup: Some) => readonly unknown[] }
  /**
   * A form: releases go out with it. It stands in their entries, for the way back, and anybody of the team can have written those.
   * "making": only making a version needs it, as the test environment has it. Null: production works it out by itself.
   */
  production: z.ZodType<DeploySetup[Of]> | 'making' | null
}

/** What runs was marked before there was the field: as long as it isn't set, that mark must stay. */
const ifSet = (value?: string | readonly unknown[] | null) => (value?.length ? [value] : [])
/** For the first fields, which are in every mark. */
const always = (value: unknown) => [value]
const digest = (env: DeploySetup['env']) => [
  slowDigest(Object.entries(env).sort(([one], [other]) => one.localeCompare(other))),
]

/** Marks are made in this order. */
const FIELDS = {
  hostname: {
    read: hostnameOf,
    show: 'plain',
    agents: 'host',
    marks: { proxy: always, dns: always },
    production: Place,
  },
  containerPort: {
    read: (...given) => portsOf(...given).containerPort,
    show: 'plain',
    agents: 3000,
    marks: { container: always },
    production: Port,
  },
  forwardHost: {
    read: forwardHostOf,
    show: 'plain',
    agents: 'host',
    marks: { proxy: always },
    production: 'making',
  },
  dnsTarget: { read: dnsTargetOf, show: 'plain', agents: 'host', marks: { dns: always }, production: Place },
  proxied: { read: proxiedOf, show: 'plain', agents: true, marks: { dns: always }, production: z.boolean() },
  smokePaths: {
    read: smokePathsOf,
    show: 'plain',
    agents: ['/'],
    marks: { smoke: paths => paths },
    production: SmokePaths,
  },
  dockerfile: {
    read: dockerfileOf,
    show: 'plain',
    agents: 'path',
    production: 'making',
    marks: { build: (file, { compose }) => [compose ? null : (file ?? 'Dockerfile')] },
  },
  env: {
    read: variablesOf,
    show: ({ env }) => ({ envKeys: Object.keys(env) }),
    agents: null,
    // A hosting service builds the variables in.
    marks: { service: digest, container: digest },
    production: null,
  },
  derived: {
    read: derivedOf,
    agents: null,
    marks: {},
    production: null,
    show: ({ derived = [], env }) => ({ derivedKeys: derived.filter(name => Object.hasOwn(env, name)) }),
  },
  // Only whoever saves a setup knows what it replaces.
  former: { read: () => undefined, show: () => ({}), agents: null, marks: {}, production: null },
  compose: {
    read: composeOf,
    show: ({ compose }) => ({
      ...(compose !== undefined && { composeFile: compose?.file ?? null }),
      composeService: compose?.service ?? null,
    }),
    agents: null,
    marks: { build: value => [value?.file], container: value => [value?.file, value?.service] },
    // Production runs the application's own container, also where the test environment is a stack of several.
    production: null,
  },
  ports: {
    read: (...given) => portsOf(...given).ports,
    show: ({ ports = [] }) => ({ ports }),
    agents: null,
    marks: { container: ifSet },
    production: HostPorts,
  },
  extraHosts: {
    read: extraHostsOf,
    show: ({ extraHosts = [] }) => ({ extraHosts }),
    agents: ['hostname:ip'],
    marks: { container: ifSet },
    production: ExtraHosts,
  },
  buildOn: { read: buildOnOf, show: 'plain', agents: null, marks: {}, production: 'making' },
  vercel: {
    read: vercelOf,
    agents: null,
    marks: { service: always },
    production: 'making',
    show: ({ vercel }) => ({ vercelTeam: vercel?.team ?? null, vercelProject: vercel?.project ?? null }),
  },
  githubActions: {
    read: githubActionsOf,
    agents: null,
    marks: { service: always },
    production: 'making',
    show: ({ githubActions }) => ({ githubActionsWorkflow: githubActions?.workflow ?? null }),
  },
} satisfies { [Of in Name]-?: Field<Of> }

const ALL = Object.entries(FIELDS) as [Name, Field<Name>][]

const part = <T>(fields: typeof ALL, made: (name: Name, field: Field<Name>) => unknown): T =>
  Object.fromEntries(fields.map(([name, field]) => [name, made(name, field)])) as T

export const setupFrom = (sent: SetupInput, stored: DeploySetup | null, route: DeployRoute): DeploySetup =>
  part(ALL, (_, { read }) => read(sent, stored, route !== 'docker'))

export const viewSetup = (setup: DeploySetup): SetupView =>
  Object.assign(
    {},
    ...ALL.map(([name, { show }]) => (show === 'plain' ? { [name]: setup[name] } : show(setup))),
  )

const FOR_AGENTS = ALL.filter(([, { agents }]) => agents !== null)
type ForAgents = {
  [Of in keyof typeof FIELDS]: (typeof FIELDS)[Of]['agents'] extends null ? never : Of
}[keyof typeof FIELDS]
/** What agents may suggest, with an example each. */
export type AgentFields = { [Of in ForAgents]: (typeof FIELDS)[Of]['agents'] }
export const AGENT_FIELDS = part<AgentFields>(FOR_AGENTS, (_, { agents }) => agents)

/** Whatever has another mark is done again. */
export const markOf = (setup: DeploySetup, part: Part): string =>
  shortHash(ALL.flatMap(([name, { marks }]) => marks[part]?.(setup[name], setup) ?? []))

// ── Production ───────────────────────────────────────────────────────────────────────────────────────────────────

type Goes<How> = {
  [Of in keyof typeof FIELDS]: (typeof FIELDS)[Of]['production'] extends How ? Of : never
}[keyof typeof FIELDS]
/** What a release goes out with. */
export type ReleasedSetup = Pick<DeploySetup, Goes<z.ZodType>>

const RELEASED = ALL.filter(([, { production }]) => production instanceof z.ZodType)
const MAKING = ALL.filter(([, { production }]) => production === 'making')

export const releasedPart = (setup: Some): ReleasedSetup => part(RELEASED, name => setup[name])
export const makingPart = (setup: Some): Pick<DeploySetup, Goes<'making'>> =>
  part(MAKING, name => setup[name])

export const RELEASED_FORMS = part<{ [Of in Goes<z.ZodType>]: (typeof FIELDS)[Of]['production'] }>(
  RELEASED,
  (_, { production }) => production,
)

/** For which the container of a release would be another one, apart from its variables. */
export const changedForContainer = (...setups: [before: ReleasedSetup, now: ReleasedSetup]): Name[] =>
  RELEASED.flatMap(([name, { marks }]) => {
    const [before, now] = setups.map((setup: Some) => shortHash(marks.container?.(setup[name], setup) ?? []))
    return before === now ? [] : name
  })
