// Offers the artifacts of all projects as MCP resources, which a client can list and open by their address.

import { type McpServer, ResourceTemplate } from '@modelcontextprotocol/sdk/server/mcp.js'
import { decoded } from '../../../common/texts'
import { getArtifactContent, getArtifacts, listProjects } from '../../session'
import type { ProjectCard } from '../../session/records'
import { inWorkspaceOfCall, requireSession } from './run-tool'

const PLAIN = 'text/plain'

/** How many projects are asked for at the same time. Some clients list everything as soon as they connect. */
const AT_ONCE = 8

/**
 * Has to fit the template in registerArtifactResources. Encoding keeps a file name within one
 * segment: “a/b.md” becomes “a%2Fb.md”, and reading decodes it again.
 */
const addressOf = (projectId: string, fileName: string) =>
  `plovin://project/${projectId}/artifacts/${encodeURIComponent(fileName)}`

interface ArtifactResource {
  uri: string
  name: string
  mimeType: string
  description: string
}

/**
 * A project whose artifacts can't be read adds nothing, so the others are still listed.
 */
async function resourcesOf({ id, name }: ProjectCard): Promise<ArtifactResource[]> {
  const artifacts = await getArtifacts(id)
  if (!artifacts.ok) return []
  return artifacts.data.map(({ fileName, contentType }) => ({
    uri: addressOf(id, fileName),
    name: `${name} / ${fileName}`,
    mimeType: contentType || PLAIN,
    description: `Latest ${fileName} of ${name}`,
  }))
}

async function listAll(signal: AbortSignal): Promise<ArtifactResource[]> {
  // Without a session the list is empty instead of an error.
  if (await requireSession()) return []
  const projects = await listProjects()
  if (!projects.ok) return []

  // Filled by index, so the list follows the order of the projects whichever worker finishes
  // first. Places left open after an abort are skipped by flat.
  const resourcesByProject: ArtifactResource[][] = []
  // All workers take their projects from the same iterator, so each project is listed once.
  const remainingProjects = projects.data.entries()
  const worker = async () => {
    for (const [index, card] of remainingProjects) {
      // Checked before each project. A request that has already begun is still awaited.
      if (signal.aborted) return
      resourcesByProject[index] = await resourcesOf(card)
    }
  }
  // With 20 projects, eight are asked for at first, and each worker takes the next one when it is
  // done. With three, five workers end at once.
  await Promise.all(Array.from({ length: AT_ONCE }, worker))
  return resourcesByProject.flat()
}

async function readDocument(
  projectId: string,
  fileName: string,
): Promise<{ text: string; mimeType: string }> {
  // Failures are told as plain text in the document itself, so the reader gets the message as
  // content.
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
    list: async ({ signal }) => ({ resources: await inWorkspaceOfCall(() => listAll(signal)) }),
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
      // The template's variables may be strings or lists, hence String. Like the listing, reading
      // runs within inWorkspaceOfCall.
      const document = await inWorkspaceOfCall(() =>
        readDocument(String(projectId), decoded(String(fileName))),
      )
      return { contents: [{ uri: href, ...document }] }
    },
  )
}
