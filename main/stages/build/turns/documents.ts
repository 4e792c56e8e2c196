// Finds out which of the earlier stages' documents are in the checkout, so that agents can be told to read them.

import { stageOfKind } from '../../../../common/stage-kinds'
import type { IntegrationKit } from '../../../agents'
import { featuresDocPaths, readInside } from '../../../git'
import type { Project } from '../../../session/records'
import { isReleased } from '../agent/released'
import type { ProductFacts } from '../agent/sections'
import type { DesignFacts } from '../tasks/records'

const SPECS = '.vask/specs'
const SCREENS = '.vask/design/screens.json'
const LOGO = '.vask/identity/logo.svg'

interface Documents {
  /** Paths of the documents that are there, in the order in which an agent should read them. */
  files: string[]
  /** The path of the features document, even when there is none. */
  features: string
  /** There is a list of the design's screens. */
  screens: boolean
  /** There is an approved logo. */
  brand: boolean
}

/** Those of the paths that have a file which can be read. */
export async function readablePaths(checkout: string, paths: readonly string[]): Promise<string[]> {
  const texts = await Promise.all(paths.map(path => readInside(checkout, path).catch(() => null)))
  return paths.filter((_, index) => texts[index] !== null)
}

export async function documentsIn(checkout: string, { stages }: Pick<Project, 'stages'>): Promise<Documents> {
  const possiblePaths = featuresDocPaths(stageOfKind(stages, 'features') ?? { artifactName: '' })
  const [existingPath] = await readablePaths(checkout, possiblePaths)
  const features = existingPath ?? possiblePaths[0]!
  const documents = [
    `${SPECS}/SPEC.md`,
    features,
    ...['DESIGN.md', 'architecture.md', 'Build-plan.md'].map(name => `${SPECS}/${name}`),
    SCREENS,
  ]
  const files = await readablePaths(checkout, documents)
  const [logo] = await readablePaths(checkout, [LOGO])
  return { files, features, screens: files.includes(SCREENS), brand: logo !== undefined }
}

/** What the product has already, for agents that plan or build. */
export const productFactsOf = async ({ brand }: Documents, project: Project): Promise<ProductFacts> => ({
  brand,
  isLive: await isReleased(project),
})

/** From where an agent can learn the design in its turn: from the list of its screens, and from design tools that it may use. */
export const designOf = (
  { screens }: Pick<Documents, 'screens'>,
  { design }: Pick<IntegrationKit, 'design'>,
): DesignFacts => ({ screens, ...design })
