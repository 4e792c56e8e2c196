/** Cuts a Markdown document at its larger headings, so that comments can stand beside the section that they are about. */
import { nameSlug } from '../../../common/texts'

export interface Section {
  /** "resume-v2", unique within the document. Null for the text before the first heading. */
  slug: string | null
  title: string | null
  /** The level of its heading, 1 or 2, or 0 when it has none. */
  level: number
  /** The section's text, including the line with its heading. */
  markdown: string
}

export function splitSections(source: string): Section[] {
  const sections: Section[] = []
  const usedSlugs = new Set<string>()
  let current: Omit<Section, 'markdown'> = { slug: null, title: null, level: 0 }
  let lines: string[] = []
  const finishSection = () => {
    const markdown = lines.join('\n')
    if (current.slug || markdown.trim()) sections.push({ ...current, markdown })
  }

  // The mark that has begun a block of code, as "```". Null outside of code.
  let fence: string | null = null
  for (const line of source.split('\n')) {
    fence = fenceAfter(line, fence)
    const heading = fence ? null : headingOf(line)
    if (heading) {
      finishSection()
      current = { ...heading, slug: uniqueSlug(sectionSlug(heading.title), usedSlugs) }
      lines = []
    }
    lines.push(line)
  }
  finishSection()
  return sections
}

/** A block of code ends with a line that has nothing but the mark with which it began, or a longer one. */
function fenceAfter(line: string, fence: string | null): string | null {
  const [, mark, afterMark = ''] = /^\s*(`{3,}|~{3,})([^`]*)$/.exec(line) ?? []
  if (!mark) return fence
  if (!fence) return mark
  return mark.startsWith(fence) && !afterMark.trim() ? null : fence
}

function headingOf(line: string) {
  const [, marks, text] = /^(#{1,2})\s+(.*)/.exec(line) ?? []
  if (!marks) return null
  // A heading may also be closed with marks: "## Personas ##"
  let title = text!.trim()
  while (title.endsWith('#')) title = title.slice(0, -1)
  return { level: marks.length, title: title.trimEnd() }
}

/** "Résumé (v2)" → "resume-v2" */
const sectionSlug = (title: string) =>
  nameSlug(title.replace(/[`*_~[\]()]/g, ''), 'section', Number.POSITIVE_INFINITY)

/** Adds a number when an earlier section has the same slug: "personas-2" */
function uniqueSlug(slug: string, usedSlugs: Set<string>) {
  let candidate = slug
  for (let count = 2; usedSlugs.has(candidate); count++) candidate = `${slug}-${count}`
  usedSlugs.add(candidate)
  return candidate
}
