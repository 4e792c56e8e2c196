// A Vercel account behind its tools: projects, the files that were uploaded, deployments and the names that lead to them.
//
//   const account = vercelAccount()
//   const double = await startHostedMcp({ log, tools: account.tools })

import { createHash } from 'node:crypto'
import type { Tools } from './tools'

interface Body {
  name: string
  /** The project's id. */
  project: string
  files: { file: string; sha: string; size: number }[]
  target?: string
  meta?: Record<string, string>
  gitMetadata: { commitSha: string; remoteUrl?: string }
}

export interface VercelDeployment extends Body {
  id: string
  url: string
  created: number
  /** What it comes to, one look after the other; the last one stays. */
  states: string[]
}

interface Project {
  id: string
  name: string
  variables: Record<string, string>
  protectionBypass: Record<string, { scope: string }>
  autoAssignCustomDomains?: boolean
}

export function vercelAccount(...teams: string[]) {
  const account = {
    projects: [] as Project[],
    /** The files of all uploads, by their digests. */
    files: new Map<string, string>(),
    uploads: 0,
    deployments: [] as VercelDeployment[],
    /** By name, the id of the deployment. */
    aliases: {} as Record<string, string>,
    domains: new Set<string>(),
    /** The states of the next builds. */
    builds: [] as string[][],
    /** How often a certificate is asked for in vain. */
    withoutCertificate: 0,
    /** "create_deployment" does its work and doesn't tell of it. */
    silent: false,
    /** Variables that it doesn't take: an integration has set them, for one. It answers well all the same. */
    kept: [] as string[],
    calls: [] as string[],
    tools: {} as Tools,
  }
  const notFound = () => new Error('Error: 404 not found')
  const projectOf = (idOrName: unknown) => {
    const project = account.projects.find(({ id, name }) => id === idOrName || name === idOrName)
    if (!project) throw notFound()
    return project
  }
  const shown = ({ states, ...deployment }: VercelDeployment) => ({ ...deployment, readyState: states[0] })
  const tools: Record<string, (args: never) => unknown> = {
    list_teams: () => ({ teams: teams.map(slug => ({ id: `team_${slug}`, slug, name: slug })) }),
    get_project: ({ idOrName }: { idOrName: string }) => projectOf(idOrName),
    create_project({ requestBody }: { requestBody: { name: string } }) {
      const project = { ...requestBody, id: `prj_${requestBody.name}`, variables: {}, protectionBypass: {} }
      account.projects.push(project)
      return project
    },
    update_project: ({ idOrName, requestBody }: { idOrName: string; requestBody: Partial<Project> }) =>
      Object.assign(projectOf(idOrName), requestBody),
    create_project_env(args: { idOrName: string; requestBody: { key: string; value: string }[] }) {
      const taken = args.requestBody.filter(({ key }) => !account.kept.includes(key))
      for (const { key, value } of taken) projectOf(args.idOrName).variables[key] = value
      const failed = account.kept.map(envVarKey => ({
        error: {
          code: 'ENV_CONFLICT',
          message: 'This variable was set by an integration.',
          envVarKey,
        },
      }))
      return { created: taken.map(({ key }) => ({ key })), failed }
    },
    update_project_protection_bypass({ idOrName }: { idOrName: string }) {
      const project = projectOf(idOrName)
      project.protectionBypass['bypass-secret-0123'] = { scope: 'automation-bypass' }
      return { protectionBypass: project.protectionBypass }
    },
    upload_file({ requestBody, xVercelDigest }: { requestBody: string; xVercelDigest: string }) {
      const data = Buffer.from(requestBody, 'base64')
      if (createHash('sha1').update(data).digest('hex') !== xVercelDigest) throw new Error('Wrong digest')
      account.uploads++
      account.files.set(xVercelDigest, data.toString('latin1'))
    },
    create_deployment({ requestBody }: { requestBody: Body }) {
      const lacks = requestBody.files.find(({ sha }) => !account.files.has(sha))
      if (lacks) throw new Error(`Missing file ${lacks.file}`)
      const id = `dpl_${account.deployments.length + 1}`
      const states = account.builds.shift() ?? ['BUILDING', 'READY']
      const url = `${id}.vercel.example`
      const deployment = { ...requestBody, id, url, created: Date.now(), states }
      account.deployments.unshift(deployment)
      return account.silent ? { ok: true } : { result: shown(deployment) }
    },
    list_deployments: ({ sha, projectId }: { sha?: string; projectId: string }) => ({
      deployments: account.deployments
        .filter(
          ({ gitMetadata, project }) =>
            project === projectId && [undefined, gitMetadata.commitSha].includes(sha),
        )
        .map(({ id, ...deployment }) => ({ ...shown({ ...deployment, id }), id: undefined, uid: id })),
    }),
    get_deployment({ idOrUrl }: { idOrUrl: string }) {
      const id = account.aliases[idOrUrl] ?? idOrUrl
      const deployment = account.deployments.find(each => each.id === id || each.url === id)
      if (!deployment) throw notFound()
      const answer = shown(deployment)
      if (deployment.states.length > 1) deployment.states.shift()
      return answer
    },
    list_deployment_events: ({ since = 0 }: { since?: number }) =>
      [
        { type: 'stdout', created: 1, payload: { text: 'Installing…\n' } },
        { type: 'stderr', created: 2, payload: { text: 'Module not found' } },
      ].filter(({ created }) => created >= since),
    get_project_domain({ domain }: { domain: string }) {
      if (!account.domains.has(domain)) throw notFound()
      return { name: domain, verified: true }
    },
    add_project_domain({ requestBody }: { requestBody: { name: string } }) {
      account.domains.add(requestBody.name)
      return { name: requestBody.name, verified: true }
    },
    assign_alias({ id, requestBody }: { id: string; requestBody: { alias: string } }) {
      if (account.withoutCertificate > 0) throw new Error('The alias is missing an SSL certificate')
      account.aliases[requestBody.alias] = id
    },
    issue_cert() {
      if (account.withoutCertificate-- > 1) throw new Error('The record does not lead here')
    },
  }
  for (const [name, tool] of Object.entries(tools)) {
    account.tools[name] = args => {
      account.calls.push(name)
      return tool(args as never)
    }
  }
  return account
}
