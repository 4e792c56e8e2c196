// A Vercel account, as the tools of Vercel's MCP server show it: projects, the files that were uploaded, deployments,
// and the domains that lead to them. Nothing is built and no address answers: a deployment only goes through the states
// that a test has given it, one each time that it is looked at.
//
//   const account = vercelAccount()
//   const double = await startHostedMcp({ log, tools: account.tools })

import { createHash } from 'node:crypto'
import type { Tools } from './tools'

interface DeploymentRequest {
  name: string
  /** The project's id. */
  project: string
  /** Each was uploaded before, and is named by its digest. */
  files: { file: string; sha: string; size: number }[]
  target?: string
  meta?: Record<string, string>
  gitMetadata: { commitSha: string; remoteUrl?: string }
}

export interface VercelDeployment extends DeploymentRequest {
  id: string
  url: string
  created: number
  /** The first one is the present state. Each look moves on to the next; the last one stays. */
  states: string[]
}

interface Project {
  id: string
  name: string
  variables: Record<string, string>
  protectionBypass: Record<string, { scope: string }>
  autoAssignCustomDomains?: boolean
}

/** All of it may be read and changed at any time. */
interface VercelAccount {
  projects: Project[]
  /** The contents of all files that were uploaded, by their digests. */
  files: Map<string, string>
  /** How many files were uploaded, also those that were there already. */
  uploads: number
  /** The newest first. */
  deployments: VercelDeployment[]
  /** Which deployment a domain leads to: its id, by the domain. */
  aliases: Record<string, string>
  /** Those that were added to a project. */
  domains: Set<string>
  /**
   * The states of the next deployments, one list for each. Without one, a deployment is "BUILDING" and then "READY".
   */
  builds: string[][]
  /** How often a certificate has to be asked for until there is one. Before, no domain can lead to a deployment. */
  triesForCertificate: number
  /** "create_deployment" does its work, but its answer doesn't say which deployment it has made. */
  hidesNewDeployments: boolean
  /**
   * Variables that can't be set, because an integration has set them, for one. The answer is a success all the same.
   */
  lockedVariables: string[]
  /** The tools that were called, in order. */
  calls: string[]
  tools: Tools
}

/** `teams`: by their short names. */
export function vercelAccount(...teams: string[]): VercelAccount {
  const account: VercelAccount = {
    projects: [],
    files: new Map(),
    uploads: 0,
    deployments: [],
    aliases: {},
    domains: new Set(),
    builds: [],
    triesForCertificate: 0,
    hidesNewDeployments: false,
    lockedVariables: [],
    calls: [],
    tools: {},
  }
  const tools: UntypedTools = {
    list_teams: () => ({ teams: teams.map(slug => ({ id: `team_${slug}`, slug, name: slug })) }),
    ...projectTools(account),
    ...deploymentTools(account),
    ...domainTools(account),
  }
  for (const [name, tool] of Object.entries(tools)) {
    account.tools[name] = args => {
      account.calls.push(name)
      return tool(args as never)
    }
  }
  return account
}

/** Each tool says itself what it is given. */
type UntypedTools = Record<string, (args: never) => unknown>

const notFound = () => new Error('Error: 404 not found')

function projectTools(account: VercelAccount): UntypedTools {
  const projectOf = (idOrName: string) => {
    const project = account.projects.find(({ id, name }) => id === idOrName || name === idOrName)
    if (!project) throw notFound()
    return project
  }

  return {
    get_project: ({ idOrName }: { idOrName: string }) => projectOf(idOrName),

    create_project({ requestBody }: { requestBody: { name: string } }) {
      const project = { ...requestBody, id: `prj_${requestBody.name}`, variables: {}, protectionBypass: {} }
      account.projects.push(project)
      return project
    },

    update_project: ({ idOrName, requestBody }: { idOrName: string; requestBody: Partial<Project> }) =>
      Object.assign(projectOf(idOrName), requestBody),

    create_project_env(args: { idOrName: string; requestBody: { key: string; value: string }[] }) {
      const settable = args.requestBody.filter(({ key }) => !account.lockedVariables.includes(key))
      for (const { key, value } of settable) projectOf(args.idOrName).variables[key] = value
      const failed = account.lockedVariables.map(envVarKey => ({
        error: {
          code: 'ENV_CONFLICT',
          message: 'This variable was set by an integration.',
          envVarKey,
        },
      }))
      return { created: settable.map(({ key }) => ({ key })), failed }
    },

    update_project_protection_bypass({ idOrName }: { idOrName: string }) {
      const project = projectOf(idOrName)
      project.protectionBypass['bypass-secret-0123'] = { scope: 'automation-bypass' }
      return { protectionBypass: project.protectionBypass }
    },
  }
}

function deploymentTools(account: VercelAccount): UntypedTools {
  const describe = ({ states, ...deployment }: VercelDeployment) => ({ ...deployment, readyState: states[0] })

  return {
    upload_file({ requestBody, xVercelDigest }: { requestBody: string; xVercelDigest: string }) {
      const data = Buffer.from(requestBody, 'base64')
      if (createHash('sha1').update(data).digest('hex') !== xVercelDigest) throw new Error('Wrong digest')
      account.uploads++
      account.files.set(xVercelDigest, data.toString('latin1'))
    },

    create_deployment({ requestBody }: { requestBody: DeploymentRequest }) {
      const missingFile = requestBody.files.find(({ sha }) => !account.files.has(sha))
      if (missingFile) throw new Error(`Missing file ${missingFile.file}`)
      const id = `dpl_${account.deployments.length + 1}`
      const states = account.builds.shift() ?? ['BUILDING', 'READY']
      const url = `${id}.vercel.example`
      const deployment = { ...requestBody, id, url, created: Date.now(), states }
      account.deployments.unshift(deployment)
      return account.hidesNewDeployments ? { ok: true } : { result: describe(deployment) }
    },

    /** Without `sha`, those of all commits. In this list, a deployment's id is called `uid`. */
    list_deployments({ sha, projectId }: { sha?: string; projectId: string }) {
      const found = account.deployments.filter(
        ({ gitMetadata, project }) =>
          project === projectId && (sha === undefined || sha === gitMetadata.commitSha),
      )
      return {
        deployments: found.map(deployment => ({
          ...describe(deployment),
          id: undefined,
          uid: deployment.id,
        })),
      }
    },

    /** Also by a domain that leads to it. */
    get_deployment({ idOrUrl }: { idOrUrl: string }) {
      const id = account.aliases[idOrUrl] ?? idOrUrl
      const deployment = account.deployments.find(each => each.id === id || each.url === id)
      if (!deployment) throw notFound()
      const answer = describe(deployment)
      if (deployment.states.length > 1) deployment.states.shift()
      return answer
    },

    /** Every deployment has the same log. */
    list_deployment_events: ({ since = 0 }: { since?: number }) =>
      [
        { type: 'stdout', created: 1, payload: { text: 'Installing…\n' } },
        { type: 'stderr', created: 2, payload: { text: 'Module not found' } },
      ].filter(({ created }) => created >= since),
  }
}

function domainTools(account: VercelAccount): UntypedTools {
  return {
    get_project_domain({ domain }: { domain: string }) {
      if (!account.domains.has(domain)) throw notFound()
      return { name: domain, verified: true }
    },

    add_project_domain({ requestBody }: { requestBody: { name: string } }) {
      account.domains.add(requestBody.name)
      return { name: requestBody.name, verified: true }
    },

    assign_alias({ id, requestBody }: { id: string; requestBody: { alias: string } }) {
      if (account.triesForCertificate > 0) throw new Error('The alias is missing an SSL certificate')
      account.aliases[requestBody.alias] = id
    },

    issue_cert() {
      if (account.triesForCertificate-- > 1) throw new Error('The record does not lead here')
    },
  }
}
