// Which of the earlier stages' documents are in the checkout for an agent to read.

import { stageOfKind } from '../../../../common/stage-kinds'
import type { IntegrationKit } from '../../../agents'
import { featuresDocPaths, readInside } from '../../../git'
import type { Project } from '../../../session/records'
import type { ProductFacts } from '../agent/sections'
import { planIteration } from '../plan/prompts'
import type { DesignFacts } from '../tasks/records'

const SPECS = '.vask/specs'
const SCREENS = '.vask/design/screens.json'
const LOGO = '.vask/identity/logo.svg'

interface Documents {
  /** In the order in which they are read. */
  files: string[]
  /** Where the features are, or would be. */
  features: string
  /** There is a list of the design's screens. */
  screens: boolean
  /** There is an approved logo. */
  brand: boolean
}

/** Those of the paths that an agent can read. */
export async function readablePaths(checkout: string, paths: readonly string[]): Promise<string[]> {
  const texts = await Promise.all(paths.map(path => readInside(checkout, path).catch(() => null)))
  return paths.filter((_, at) => texts[at] !== null)
}

export async function documentsIn(checkout: string, { stages }: Pick<Project, 'stages'>): Promise<Documents> {
  const places = featuresDocPaths(stageOfKind(stages, 'features') ?? { artifactName: '' })
  const features = (await readablePaths(checkout, places))[0] ?? places[0]!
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

/** What whoever plans or builds has to respect. */
export const productFactsOf = ({ brand }: Documents, project: Project): ProductFacts => ({
  brand,
  isLive: planIteration(project) !== null,
})

export const designOf = (
  { screens }: Pick<Documents, 'screens'>,
  { design }: Pick<IntegrationKit, 'design'>,
): DesignFacts => ({ screens, ...design })
