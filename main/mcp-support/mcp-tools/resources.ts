// The documents of all projects, as resources that a client can open by their address.

import { type McpServer, ResourceTemplate } from '@modelcontextprotocol/sdk/server/mcp.js'
import { decoded } from '../../../common/texts'
import { getArtifactContent, getArtifacts, listProjects } from '../../session'
import type { ProjectCard } from '../../session/records'
import { inCall, requireSession } from './run-tool'

const PLAIN = 'text/plain'

/** Some clients list everything as soon as they connect, which takes a request a project. */
const AT_ONCE = 8

const addressOf = (projectId: string, fileName: string) =>
  `plovin://project/${projectId}/artifacts/${encodeURIComponent(fileName)}`

async function resourcesOf({ id, name }: ProjectCard) {
  const artifacts = await getArtifacts(id)
  if (!artifacts.ok) return []
  return artifacts.data.map(({ fileName, contentType }) => ({
    uri: addressOf(id, fileName),
    name: `${name} / ${fileName}`,
    mimeType: contentType || PLAIN,
    description: `Latest ${fileName} of ${name}`,
  }))
}

type Resources = Awaited<ReturnType<typeof resourcesOf>>

async function listAll(signal: AbortSignal): Promise<Resources> {
  if (await requireSession()) return []
  const projects = await listProjects()
  if (!projects.ok) return []
  const found: Resources[] = []
  const waiting = projects.data.entries()
  const work = async () => {
    for (const [place, card] of waiting) {
      if (signal.aborted) return
      found[place] = await resourcesOf(card)
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, work))
  return found.flat()
}

async function read(projectId: string, fileName: string): Promise<{ text: string; mimeType: string }> {
  const plain = (text: string) => ({ text, mimeType: PLAIN })
  const artifacts = await getArtifacts(projectId)
  if (!artifacts.ok) return plain(artifacts.error.message)
  const artifact = artifacts.data.find(each => each.fileName === fileName)
  if (!artifact) return plain(`No artifact named ${fileName}.`)
  const content = await getArtifactContent(artifact.id)
  return content.ok
    ? { text: content.data, mimeType: artifact.contentType || PLAIN }
    : plain(content.error.message)
}

export function registerArtifactResources(server: McpServer): void {
  const template = new ResourceTemplate('plovin://project/{projectId}/artifacts/{fileName}', {
    list: async ({ signal }) => ({ resources: await inCall(() => listAll(signal)) }),
  })
  server.registerResource(
    'project-artifact',
    template,
    {
      title: 'Project artifact',
      description: 'The latest text of a pipeline artifact (SPEC.md, PRODUCT.md, DESIGN.md, …).',
      mimeType: PLAIN,
    },
    async ({ href }, { projectId, fileName }) => {
      const found = await inCall(() => read(String(projectId), decoded(String(fileName))))
      return { contents: [{ uri: href, ...found }] }
    },
  )
}
