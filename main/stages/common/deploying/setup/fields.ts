// The table of all fields in a product's deployment setup. For each field it says how it is read, shown, compared with
// what runs, and taken to production. All of that is done by this table, so a new field can't be forgotten anywhere.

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
type PartialSetup = Partial<DeploySetup>
/** What a deployment is made of. A hosting service has a part of its own, "service", in place of "build" and "container". */
type Part = 'build' | 'service' | 'container' | 'proxy' | 'dns' | 'smoke'

interface Field<Of extends Name> {
  /**
   * Reads the field from what a dialog or an agent sends. When it was left out, it keeps its stored value. Throws a
   * `SetupError` with a sentence for the dialog.
   */
  read(sent: SetupInput, stored: DeploySetup | null, isHosted: boolean): DeploySetup[Of]
  /** How people and agents see it. They never see a variable's value. */
  show: Of extends keyof PlainFields ? 'plain' : (setup: DeploySetup) => Partial<SetupView>
  /**
   * An example of what an agent may suggest for the field, which also shows its type. Null: agents don't suggest it in
   * this way.
   */
  agents: string | number | boolean | string[] | null
  /**
   * The parts of the deployment that depend on the field, each with the values that count there. When one of them
   * changes, the part is made anew.
   */
  marks: { [In in Part]?: (value: DeploySetup[Of], setup: PartialSetup) => readonly unknown[] }
  /**
   * What the field is for in production. A form: releases are deployed with it. It is kept in their records for a
   * rollback, and is checked when it is read from there, since anybody in the team may have written it. "making": it is
   * only needed to build a version. Null: production doesn't take it from the test environment.
   */
  production: z.ZodType<DeploySetup[Of]> | 'making' | null
}

/** For fields that came later. Without a value they don't count, so that what runs since before keeps its mark. */
const ifSet = (value?: string | readonly unknown[] | null) => (value?.length ? [value] : [])
/** For fields that were there from the beginning. They count even without a value. */
const always = (value: unknown) => [value]
const digest = (env: DeploySetup['env']) => [
  slowDigest(Object.entries(env).sort(([one], [other]) => one.localeCompare(other))),
]

/** Their order must stay, since marks are made in it. */
const FIELDS = {
  hostname: {
    read: hostnameOf,
    show: 'plain',
    agents: 'host',
    marks: { proxy: always, dns: always },
    production: Place,
  },
  containerPort: {
    read: (...input) => portsOf(...input).containerPort,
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
    // A hosting service builds the values into the product.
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
  // Secrets that were replaced. `keepFormer` adds them when a setup is saved.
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
    read: (...input) => portsOf(...input).ports,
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

const ALL_FIELDS = Object.entries(FIELDS) as [Name, Field<Name>][]

/** Makes a record with these fields. */
const pickFields = <T>(
  fields: typeof ALL_FIELDS,
  makeValue: (name: Name, field: Field<Name>) => unknown,
): T => Object.fromEntries(fields.map(([name, field]) => [name, makeValue(name, field)])) as T

/** Makes a setup of what a dialog or an agent has sent. */
export const setupFrom = (sent: SetupInput, stored: DeploySetup | null, route: DeployRoute): DeploySetup =>
  pickFields(ALL_FIELDS, (_, { read }) => read(sent, stored, route !== 'docker'))

export const viewSetup = (setup: DeploySetup): SetupView =>
  Object.assign(
    {},
    ...ALL_FIELDS.map(([name, { show }]) => (show === 'plain' ? { [name]: setup[name] } : show(setup))),
  )

const SUGGESTED_FIELDS = ALL_FIELDS.filter(([, { agents }]) => agents !== null)
/** The names of the fields that agents may suggest. */
type AgentFieldNames = {
  [Of in keyof typeof FIELDS]: (typeof FIELDS)[Of]['agents'] extends null ? never : Of
}[keyof typeof FIELDS]
/** The fields that agents may suggest, with an example for each. */
export type AgentFields = { [Of in AgentFieldNames]: (typeof FIELDS)[Of]['agents'] }
export const AGENT_FIELDS = pickFields<AgentFields>(SUGGESTED_FIELDS, (_, { agents }) => agents)

/**
 * A digest of all that one part of the deployment depends on. When it is another one than that of what runs, the part
 * is made anew.
 */
export const markOf = (setup: DeploySetup, part: Part): string =>
  shortHash(ALL_FIELDS.flatMap(([name, { marks }]) => marks[part]?.(setup[name], setup) ?? []))

// ── Production ───────────────────────────────────────────────────────────────────────────────────────────────────

/** The names of the fields whose `production` has this type. */
type FieldsWith<How> = {
  [Of in keyof typeof FIELDS]: (typeof FIELDS)[Of]['production'] extends How ? Of : never
}[keyof typeof FIELDS]
/** The part of a setup that a release is deployed with. */
export type ReleasedSetup = Pick<DeploySetup, FieldsWith<z.ZodType>>

const RELEASED_FIELDS = ALL_FIELDS.filter(([, { production }]) => production instanceof z.ZodType)
const MAKING_FIELDS = ALL_FIELDS.filter(([, { production }]) => production === 'making')

export const releasedPart = (setup: PartialSetup): ReleasedSetup =>
  pickFields(RELEASED_FIELDS, name => setup[name])
export const makingPart = (setup: PartialSetup): Pick<DeploySetup, FieldsWith<'making'>> =>
  pickFields(MAKING_FIELDS, name => setup[name])

/** The forms that the fields must have in the record of a release. */
export const RELEASED_FORMS = pickFields<{
  [Of in FieldsWith<z.ZodType>]: (typeof FIELDS)[Of]['production']
}>(RELEASED_FIELDS, (_, { production }) => production)

/** The fields in which the two setups need another container. Variables aren't among them. */
export function changedForContainer(oldSetup: ReleasedSetup, newSetup: ReleasedSetup): Name[] {
  const containerMark = (setup: PartialSetup, [name, { marks }]: (typeof RELEASED_FIELDS)[number]) =>
    shortHash(marks.container?.(setup[name], setup) ?? [])
  return RELEASED_FIELDS.filter(
    field => containerMark(oldSetup, field) !== containerMark(newSetup, field),
  ).map(([name]) => name)
}
