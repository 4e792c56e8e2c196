// Templates for the agent that writes a phase's tasks.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { AgentEngine } from '../../../agents'
import { opencodeFolder, vaskFolder } from '../../../integrations'
import type { DesignFacts } from './records'

const LONGEST_TEMPLATE = 20_000

/** The command pack's template for the spec of a feature. This agent's own comes first. Null: no agent has the pack. */
export async function featureTemplate(engine: AgentEngine = 'claude_code'): Promise<string | null> {
  const folders = [vaskFolder(), join(opencodeFolder(process.env), 'vask')]
  for (const folder of engine === 'opencode' ? folders.toReversed() : folders) {
    const text = await readFile(join(folder, 'references', 'feature-template.md'), 'utf8').catch(() => '')
    if (text.trim() && text.length < LONGEST_TEMPLATE) return text
  }
  return null
}

/** The lines of a task's front matter that name its frames in the design. */
export function designRefsTemplate({ screens, pen, figma }: DesignFacts): string {
  const items = [
    (screens || pen) && 'pen:<frameId> — <screen name> (.vask/design/thumbs/<frameId>.png)',
    figma && 'figma:<nodeId> — <frame name>',
  ].filter(Boolean)
  return items.length ? ['\ndesign_refs:', ...items.map(item => `  - "${item}"`)].join('\n') : ''
}
