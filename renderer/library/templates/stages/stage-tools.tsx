/** The tools of a template's stage, with buttons to add and remove them, and what they will do there. */
import { Info, TriangleAlert } from 'lucide-react'
import { useId } from 'react'
import { Link } from 'react-router'
import type { TemplateStage } from '../../../../main/session/records'
import { integrationPath, STATUS_META, TOOL_CATALOG } from '../../../integrations/catalog'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import { chipsFor } from '../../../projects/pipeline/stages/tool-statuses'
import { usable } from '../../../ui/format'
import { Icon, Menu, MenuItem, ToolChip, ToolChipAdd } from '../../../ui/kit'
import styles from './stages.module.css'
import { stageToolNotes } from './tool-notes'

interface StageToolsProps {
  stage: TemplateStage
  editable: boolean
  toolStatus: ToolStatuses
  /** Gets the whole new list. */
  onChange: (tools: string[]) => void
}

/**
 * Edits by sending a complete new list, leaving the stage's own array untouched. With `['vercel',
 * 'docker']`, adding Playwright sends `['vercel', 'docker', 'playwright']`, and removing Vercel
 * sends `['docker']`. The ids are also React keys, so a list must not repeat one; the menu helps
 * by offering just the tools that aren't in it yet.
 */
export function StageTools({ stage, editable, toolStatus, onChange }: StageToolsProps) {
  const { tools } = stage
  const headingId = useId()
  // Matched to `tools` by position further down, so this has to hold one chip per tool, in the
  // same order.
  const chips = chipsFor(tools, toolStatus)
  return (
    <fieldset aria-labelledby={headingId} className={styles.group}>
      <div className={styles.headingLine}>
        <h4 id={headingId} className={styles.heading}>
          Tools
        </h4>
        <span className={styles.caption}>
          Only connected tools can be added ·{' '}
          <Link to={integrationPath()} className={styles.link}>
            Manage in Integrations
          </Link>
        </span>
      </div>
      <div className={styles.tools}>
        {tools.map((tool, index) => (
          <ToolChip
            key={tool}
            {...chips[index]!}
            onRemove={editable ? () => onChange(tools.filter(other => other !== tool)) : undefined}
          />
        ))}
        {editable ? (
          <AddTool tools={tools} toolStatus={toolStatus} onAdd={tool => onChange([...tools, tool])} />
        ) : (
          !tools.length && <span className={styles.none}>No tools</span>
        )}
      </div>
      <ToolNotes stage={stage} />
    </fieldset>
  )
}

interface AddToolProps {
  tools: readonly string[]
  toolStatus: ToolStatuses
  /**
   * Gets the id alone; `StageTools` builds the new list from it.
   */
  onAdd: (tool: string) => void
}

function AddTool({ tools, toolStatus, onAdd }: AddToolProps) {
  // Keeps the order of the catalog, not that in which tools were added or removed.
  const otherTools = TOOL_CATALOG.filter(tool => !tools.includes(tool.id))
  return (
    <Menu
      trigger={({ open, toggle }) => (
        <ToolChipAdd aria-haspopup="menu" aria-expanded={open} onClick={toggle} />
      )}
    >
      {close => (
        <>
          {otherTools.map(({ id, name, purpose }) => {
            // Undefined if the statuses aren't there or don't hold this tool. The label then reads
            // as disconnected, while `usable` gets the undefined itself.
            const status = toolStatus?.get(id)?.status
            // A tool that can't be added stays in the menu, disabled and with a hint, so the user
            // learns that it exists and how to get it.
            const canAdd = usable(status)
            return (
              <MenuItem
                key={id}
                label={name}
                note={purpose}
                aside={STATUS_META[status ?? 'disconnected'].label}
                disabled={!canAdd}
                title={canAdd ? undefined : 'Connect it in Integrations first'}
                onClick={() => {
                  // Closes before adding: once the new list arrives, this entry drops out of
                  // `otherTools` and would vanish from an open menu.
                  close()
                  onAdd(id)
                }}
              />
            )
          })}
          {!otherTools.length && <p className={styles.allTaken}>Every tool is already in this stage.</p>}
        </>
      )}
    </Menu>
  )
}

function ToolNotes({ stage }: { stage: TemplateStage }) {
  // Worked out from the stage alone, without the tool statuses, so connecting a tool doesn't
  // change these notes.
  const notes = stageToolNotes(stage)
  if (!notes.length) return null
  // The text serves as the key, so two notes of one stage must not read the same.
  return (
    <ul aria-label="What these tools do here" className={styles.notes}>
      {notes.map(({ text, tone }) => (
        <li key={text} data-tone={tone === 'warn' ? 'warning' : 'muted'} className={styles.note}>
          <Icon icon={tone === 'warn' ? TriangleAlert : Info} size={12} />
          {text}
        </li>
      ))}
    </ul>
  )
}
