/** What the stages’ files are: their type and icon, what each is for, and where it lies in the repository. */
import { File, FileBraces, FileText, Image, ListChecks, PenTool } from 'lucide-react'
import type { StageGitState } from '../../../../main/git'
import type { Artifact } from '../../../../main/session/records'
import type { KitIcon } from '../../../ui/kit'

interface KnownFile {
  name: string
  description: string
  path: string
}

/** In the order in which lists show them. The features document is here twice, since it can have either name. */
const KNOWN_FILES: readonly KnownFile[] = (
  [
    ['specs/brainstorm.md', 'Problem, audience and differentiator'],
    ['specs/SPEC.md', 'Personas, screens, flows and data model'],
    ['specs/PRODUCT.md', 'Features chosen for the product'],
    ['specs/FEATURES.md', 'Features chosen for the product'],
    ['identity/logo.svg', 'Primary logo'],
    ['identity/logo-mono.svg', 'One-color logo'],
    ['identity/logo-inverse.svg', 'Logo for dark backgrounds'],
    ['identity/styleguide.md', 'Palette, type and logo usage'],
    ['design/design.pen', 'Screens and flows in Pen.dev'],
    ['specs/DESIGN.md', 'Design tokens and component rules'],
    ['specs/Build-plan.md', 'Phases, scope and assumptions'],
  ] as const
).map(([path, description]) => ({ name: path.split('/')[1]!, description, path: `.vask/${path}` }))

const knownFile = (name: string) => KNOWN_FILES.find(file => file.name === name)

export const fileDescription = (fileName: string) => knownFile(fileName)?.description ?? null

const listPosition = (fileName: string) => {
  const index = KNOWN_FILES.findIndex(({ name }) => name === fileName)
  return index < 0 ? KNOWN_FILES.length : index
}

type NamedFile = Pick<Artifact, 'fileName'>

/** Sorts files: first the known ones in their order, then the others by name. */
export const byFile = (a: NamedFile, b: NamedFile) =>
  listPosition(a.fileName) - listPosition(b.fileName) || a.fileName.localeCompare(b.fileName)

/** The file's extension in lower case and without the dot, or an empty text. */
export const extOf = (fileName: string) => /\.([^./]+)$/.exec(fileName)?.[1]?.toLowerCase() ?? ''

type TypedFile = Pick<Artifact, 'fileName' | 'contentType'>

export function typeLabel({ fileName, contentType }: TypedFile): string {
  const extension = extOf(fileName)
  const type = contentType.toLowerCase()
  if (extension === 'md' || type.includes('markdown')) return 'Markdown'
  if (extension === 'pen') return 'Design'
  if (extension === 'svg' || type === 'image/svg+xml') return 'SVG'
  if (type.startsWith('image/')) return 'Image'
  if (extension === 'json' || type.includes('json')) return 'JSON'
  if (extension === 'pdf') return 'PDF'
  if (type.startsWith('text/')) return 'Text'
  return extension.toUpperCase() || 'File'
}

const TYPE_ICON: Partial<Record<string, KitIcon>> = {
  Markdown: FileText,
  Text: FileText,
  Design: PenTool,
  Image,
  SVG: Image,
  JSON: FileBraces,
}

export const iconOf = (artifact: TypedFile): KitIcon =>
  artifact.fileName === 'Build-plan.md' ? ListChecks : (TYPE_ICON[typeLabel(artifact)] ?? File)

type Branch = Pick<StageGitState, 'base' | 'branch' | 'exists' | 'merged'>

/** Where the stage's files are: on its own branch until that is merged. */
export const branchOf = ({ base, branch, exists, merged }: Branch) => (merged || !exists ? base : branch)

/** The file's page on GitHub; null for files that the stages don't know, and without GitHub. */
export function fileUrl(
  git: (Branch & Pick<StageGitState, 'branchUrl'>) | null,
  fileName: string,
): string | null {
  const path = knownFile(fileName)?.path
  if (!git?.branchUrl || !path) return null
  const root = git.branchUrl.split('/commits/')[0]
  const reference = branchOf(git).split('/').map(encodeURIComponent).join('/')
  return `${root}/blob/${reference}/${path}`
}
