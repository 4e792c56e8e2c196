/** Samples of tools, files and people as small named things. */
import { FileText } from 'lucide-react'
import { useState } from 'react'
import { Avatar, FileChip, ToolChip, ToolChipAdd } from '../../ui/kit'
import { Row, Spec, Stack } from '../layout'
import styles from './samples.module.css'

/**
 * Each key is at once the chip's status, its caption and the end of its test id, as in
 * tool-chip-warning; renaming one changes all three.
 */
const TOOL_CHIPS = {
  connected: 'Claude Code',
  warning: 'Cloudflare',
  error: 'Nginx Proxy Manager',
  off: 'Figma',
} as const

/** The names of the sizes, with their pixels. */
const SIZES = { xs: 18, sm: 24, md: 28, lg: 30 } as const
/**
 * The position picks the colour, counted from 1, so these five names show colours 1 to 5. The
 * names are also React keys and must differ.
 */
const PEOPLE = ['Ines Moreau', 'Jonas Weber', 'Aiko Tanaka', 'Samuel Okafor', 'Lena Berg']

export function Chips() {
  // The label is a tool's whole identity here: it is the React key and what removal filters by.
  // Two equal labels would clash as keys and vanish together.
  const [tools, setTools] = useState(['Semgrep', 'Playwright'])
  // Object.keys gives plain strings, so the casts bring back the exact key types that the lookups
  // need. Adding and removing work on the list handed to the updater, so clicks in quick
  // succession build on each other.
  return (
    <Stack>
      <Row label="Tool chip">
        {(Object.keys(TOOL_CHIPS) as (keyof typeof TOOL_CHIPS)[]).map(status => (
          <Spec key={status} id={`tool-chip-${status}`} caption={status}>
            <ToolChip label={TOOL_CHIPS[status]} status={status} />
          </Spec>
        ))}
      </Row>
      <Row label="Removível + Add tool" testId="tool-chip-editor">
        {tools.map(label => (
          <ToolChip
            key={label}
            label={label}
            status="connected"
            onRemove={() => setTools(list => list.filter(tool => tool !== label))}
          />
        ))}
        <ToolChipAdd onClick={() => setTools(list => [...list, freshLabel(list)])} />
      </Row>
      <Row label="File chip">
        <Spec id="file-chip">
          <FileChip name="design.pen" size="48 KB" />
        </Spec>
        <FileChip name="PRODUCT.md" size="12 KB" icon={FileText} onClick={() => {}} />
      </Row>
      <Row label="Avatar (tamanhos)">
        {(Object.keys(SIZES) as (keyof typeof SIZES)[]).map(size => (
          <Spec key={size} id={`avatar-${size}`} caption={`${size} ${SIZES[size]}`}>
            <Avatar name="Ines Moreau" color={1} size={size} />
          </Spec>
        ))}
      </Row>
      <Row label="Avatar (paleta)">
        {PEOPLE.map((name, index) => (
          <Avatar key={name} name={name} color={index + 1} />
        ))}
      </Row>
      <Row label="Avatar (presença)">
        <Spec id="avatar-presence" className={styles.people}>
          <Avatar name="Ines Moreau" presence={{ tone: 'success', label: 'Active' }} />
          <Avatar name="Jonas Weber" presence={{ tone: 'warning', label: 'Idle' }} />
          <Avatar name="Lena Berg" presence={{ tone: 'ghost', label: 'Offline' }} />
        </Spec>
        <Spec id="avatar-kinds" className={styles.people}>
          <Avatar kind="agent" name="Atlas" />
          <Avatar kind="project" name="Clinic Intake" />
        </Spec>
      </Row>
    </Stack>
  )
}

/** “Tool 3”, or the next number that no other tool has. */
function freshLabel(labels: string[]) {
  // Counting starts one past the list's length, which gives “Tool 3” for the first two tools.
  let number = labels.length + 1
  // After a removal that number may be taken. With Playwright, Tool 3 and Tool 4 left, it starts
  // at 4, finds it in use and gives 5. The list is finite, so the search ends.
  while (labels.includes(`Tool ${number}`)) number++
  return `Tool ${number}`
}
