/** A workspace with templates of every sort, and a service that keeps them as the real one does. */
import { STAGE_KINDS } from '../../../common/stage-kinds'
import type { PipelineTemplate, TemplateInput } from '../../../main/session/records'
import type { resetBridge } from '../../for-tests/fake-bridge'
import { ok, refused } from '../../for-tests/project-screen'
import { BUILT_IN_STANDARD, defaultLoopFor, newStage } from '../../projects/template-model'

/**
 * The count comes from the names, so the two can't disagree; without names it is 0 beside an empty
 * list.
 */
const used = (...names: string[]) => ({
  projectCount: names.length,
  projects: names.map(name => ({ name })),
})

/**
 * Later spreads win: the built-in template fills every field, the fixed values replace what marks
 * it as built in, and `more` has the last word.
 */
const template = (id: string, name: string, more: Partial<PipelineTemplate> = {}): PipelineTemplate => ({
  ...BUILT_IN_STANDARD,
  id,
  name,
  description: '',
  isDefault: false,
  builtIn: false,
  builtInKey: null,
  version: 3,
  createdAt: '2026-03-01T09:00:00Z',
  updatedAt: '2026-03-05T14:07:00Z',
  updatedBy: 'mbr_ines1234',
  ...more,
})

const { stages } = BUILT_IN_STANDARD

export const STANDARD = template('tpl_standard', 'Standard MVP', {
  description: 'Premise to production with approval gates',
  isDefault: true,
  builtIn: true,
  usage: used('Field Ops', 'Tidewatch', 'Harbour', 'Intake'),
})
/**
 * Has the first six stages of the standard template, so lists and summaries show a length that
 * differs from its neighbors.
 */
export const LANDING = template('tpl_landing', 'Landing page', {
  description: 'One page in sections, live the same day',
  stages: stages.slice(0, 6),
  usage: used('Spring sale', 'Conference'),
})
export const LOOP = template('tpl_loop', 'Product loop', {
  description: 'Ships, listens, and starts again at the features',
  kind: 'loop',
  loop: { ...defaultLoopFor(stages), reentryStageId: 'features' },
  usage: used('Field Ops'),
})
export const BRAND = template('tpl_brand', 'Client brand first', {
  description: 'Starts from the logo and colors that the client sends',
  status: 'draft',
  stages: stages.slice(0, 9),
})

/**
 * Kinds repeat after ten stages: with a count of 12, the last two stages have the kinds of the
 * first two. `STAGE_KINDS` must therefore have at least ten entries.
 */
export const longTemplate = (count: number) =>
  template('tpl_long', 'Everything we ever needed in one pipeline', {
    stages: Array.from({ length: count }, (_, index) => newStage(STAGE_KINDS[index % 10]!)),
  })

/**
 * Each call gets its own array, so a test can't change the shelf of another. The template objects
 * are shared, which holds only as long as saving replaces them and never writes into them.
 */
export function exampleShelf(templates: PipelineTemplate[] = [STANDARD, LOOP, LANDING, BRAND]) {
  const shelf = { templates: [...templates], answers: {} as NonNullable<Parameters<typeof resetBridge>[0]> }
  const indexOf = (id: string) => shelf.templates.findIndex(template => template.id === id)
  const stale = () => refused('It was saved by someone else meanwhile.', 'precondition_failed')
  /** Somebody saves the template, here or elsewhere. */
  const put = (id: string, more: Partial<PipelineTemplate>) => {
    const earlier = shelf.templates[indexOf(id)]!
    // The version goes up by one unless `more` brings its own, because `more` is spread last.
    // Publishing relies on that to keep the number.
    const saved = { ...earlier, version: earlier.version + 1, ...more }
    // There is one default at most: when the saved template is the default, the flag is first
    // taken from all, and the saved one is then put back with it.
    const templates = saved.isDefault
      ? shelf.templates.map(template => ({ ...template, isDefault: false }))
      : shelf.templates
    // `with` makes a new array, so a list that was handed out earlier stays as it was.
    shelf.templates = templates.with(indexOf(id), saved)
    return saved
  }
  shelf.answers = {
    'templates:list': () => ok(shelf.templates),
    'templates:create': (input: TemplateInput) => {
      // The id follows from the length: on a shelf of four, the new one is `tpl_5`. Version,
      // status and usage stand after the input and can't be set by it.
      const created = template(`tpl_${shelf.templates.length + 1}`, input.name, {
        ...input,
        version: 1,
        status: 'draft',
        usage: used(),
      })
      shelf.templates = [...shelf.templates, created]
      return ok(created)
    },
    'templates:update': (id, version, input) =>
      version === shelf.templates[indexOf(id)]?.version ? ok(put(id, input)) : stale(),
    'templates:publish': (id, version) => {
      const stored = shelf.templates[indexOf(id)]!
      // Publishing at version 3 leaves version 3, while an update at version 3 stores version 4.
      return version === stored.version ? ok(put(id, { status: 'published', version })) : stale()
    },
  }
  // The spread copies `templates` as it is now. Saving replaces the array on the inner shelf, so
  // the current list has to be read through `all`.
  return { ...shelf, put, all: () => shelf.templates }
}
