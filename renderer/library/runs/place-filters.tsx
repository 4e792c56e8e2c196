/** Narrows the runs to one project, and to one of its stages. */
import type { Project } from '../../../main/session/records'
import { useProjects } from '../../ui/data'
import { pad2 } from '../../ui/format'
import { Select } from '../../ui/kit'
import type { RunFilters } from './runs-data'
import styles from './runs-screen.module.css'

interface PlaceFiltersProps extends Pick<RunFilters, 'projectId' | 'stage'> {
  details: ReadonlyMap<string, Project>
  /** What the address says from now on. */
  onChange: (place: { project?: string; stage?: string }) => void
}

interface Option {
  value: string
  label: string
}

const LEAST_STAGES = 10

export function PlaceFilters({ projectId, stage, details, onChange }: PlaceFiltersProps) {
  const { projects, loading } = useProjects()
  const project = projectId === null ? null : details.get(projectId)
  const stages = project
    ? project.stages.map(({ number, name }) => ({
        value: String(number),
        label: `${pad2(number)} · ${name}`,
      }))
    : projectId === null
      ? numbered(Math.max(LEAST_STAGES, ...projects.map(({ stageCount }) => stageCount)))
      : []
  const gone = project?.name ?? (loading ? 'Loading…' : 'Deleted project')
  return (
    <>
      <Filter
        label="Project"
        all="All projects"
        options={projects.map(({ id, name }) => ({ value: id, label: name }))}
        value={projectId ?? ''}
        unlisted={gone}
        onChange={id => onChange(id ? { project: id } : {})}
      />
      <Filter
        label="Stage"
        all="All stages"
        options={stages}
        value={stage === null ? '' : String(stage)}
        unlisted={`Stage ${pad2(stage ?? 0)}`}
        onChange={number =>
          onChange({ ...(projectId && { project: projectId }), ...(number && { stage: number }) })
        }
      />
    </>
  )
}

const numbered = (count: number): Option[] =>
  Array.from({ length: count }, (_, index) => ({
    value: String(index + 1),
    label: `Stage ${pad2(index + 1)}`,
  }))

interface FilterProps {
  label: string
  all: string
  options: Option[]
  value: string
  /** What is chosen, where the options don't have it: the list must not seem to be unfiltered. */
  unlisted: string
  onChange: (value: string) => void
}

function Filter({ label, all, options, value, unlisted, onChange }: FilterProps) {
  const chosen = options.find(option => option.value === value)
  return (
    <Select
      aria-label={label}
      title={chosen?.label}
      value={value}
      className={styles.filter}
      onChange={event => onChange(event.target.value)}
    >
      <option value="">{all}</option>
      {value && !chosen && <option value={value}>{unlisted}</option>}
      {options.map(option => (
        <option key={option.value} value={option.value}>
          {option.label}
        </option>
      ))}
    </Select>
  )
}
