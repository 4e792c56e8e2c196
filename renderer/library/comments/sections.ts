/** A Markdown document cut at its larger headings, so that comments can stand beside what they are about. */
import { nameSlug } from '../../../common/texts'

export interface Section {
  /** Unique within the document; null for the text before the first heading. */
  slug: string | null
  title: string | null
  /** 1 or 2, as its heading; 0 without one. */
  level: number
  /** With the heading's own line. */
  markdown: string
}

export function splitSections(source: string): Section[] {
  const sections: Section[] = []
  const taken = new Set<string>()
  let open: Omit<Section, 'markdown'> = { slug: null, title: null, level: 0 }
  let lines: string[] = []
  let fence: string | null = null

  const close = () => {
    const markdown = lines.join('\n')
    if (open.slug || markdown.trim()) sections.push({ ...open, markdown })
  }
  for (const line of source.split('\n')) {
    const [, mark, after = ''] = /^\s*(`{3,}|~{3,})([^`]*)$/.exec(line) ?? []
    // A fence ends with its own kind, at least as long and alone; anything else in between is code.
    if (mark && !fence) fence = mark
    else if (mark?.startsWith(fence!) && !after.trim()) fence = null
    const heading = fence ? null : headingOf(line)
    if (heading) {
      close()
      open = { ...heading, slug: unique(sectionSlug(heading.title), taken) }
      lines = []
    }
    lines.push(line)
  }
  close()
  return sections
}

function headingOf(line: string) {
  const [, marks, rest] = /^(#{1,2})\s+(.*)/.exec(line) ?? []
  if (!marks) return null
  let title = rest!.trim()
  while (title.endsWith('#')) title = title.slice(0, -1)
  return { level: marks.length, title: title.trimEnd() }
}

/** "Résumé (v2)" → "resume-v2" */
const sectionSlug = (title: string) =>
  nameSlug(title.replace(/[`*_~[\]()]/g, ''), 'section', Number.POSITIVE_INFINITY)

function unique(slug: string, taken: Set<string>) {
  let name = slug
  for (let count = 2; taken.has(name); count++) name = `${slug}-${count}`
  taken.add(name)
  return name
}
