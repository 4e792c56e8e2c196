/** Narrows the runs to one project, and to one of its stages. */
import type { Project } from '../../../main/session/records'
import { useProjects } from '../../ui/data'
import { pad2 } from '../../ui/format'
import { Select } from '../../ui/kit'
import type { RunFilters } from './runs-data'
import styles from './runs-screen.module.css'

interface PlaceFiltersProps extends Pick<RunFilters, 'projectId' | 'stage'> {
  /** The projects that are loaded, by their ids. */
  details: ReadonlyMap<string, Project>
  /** Gets the new parameters of the screen's address. */
  onChange: (place: { project?: string; stage?: string }) => void
}

interface Option {
  value: string
  label: string
}

/** Without a project, so many stages can be chosen at least. */
const MIN_STAGE_COUNT = 10

export function PlaceFilters({ projectId, stage, details, onChange }: PlaceFiltersProps) {
  const { projects, loading } = useProjects()
  const project = projectId === null ? null : details.get(projectId)
  const unlistedProject = project?.name ?? (loading ? 'Loading…' : 'Deleted project')

  const stageOptions = (): Option[] => {
    if (project) return namedStages(project)
    // The stages of the chosen project aren't loaded yet.
    if (projectId !== null) return []
    return numberedStages(Math.max(MIN_STAGE_COUNT, ...projects.map(({ stageCount }) => stageCount)))
  }

  return (
    <>
      <Filter
        label="Project"
        all="All projects"
        options={projects.map(({ id, name }) => ({ value: id, label: name }))}
        value={projectId ?? ''}
        unlisted={unlistedProject}
        onChange={id => onChange(id ? { project: id } : {})}
      />
      <Filter
        label="Stage"
        all="All stages"
        options={stageOptions()}
        value={stage === null ? '' : String(stage)}
        unlisted={`Stage ${pad2(stage ?? 0)}`}
        onChange={number =>
          onChange({ ...(projectId && { project: projectId }), ...(number && { stage: number }) })
        }
      />
    </>
  )
}

const namedStages = ({ stages }: Project): Option[] =>
  stages.map(({ number, name }) => ({ value: String(number), label: `${pad2(number)} · ${name}` }))

const numberedStages = (count: number): Option[] =>
  Array.from({ length: count }, (_, index) => ({
    value: String(index + 1),
    label: `Stage ${pad2(index + 1)}`,
  }))

interface FilterProps {
  label: string
  /** The label of the option that doesn't filter. */
  all: string
  options: Option[]
  value: string
  /** The label of the chosen value when the options lack it. Without it, the list would seem to be unfiltered. */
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
