// What stage 04 tells its agent when the design exists already, in Pen.dev or in Figma.

import { fence } from '../../../common/text'
import type { ProductFeature } from '../../../definition/features/records'
import { DESIGN_MD, SCREENS_FILE, SHAPE } from '../inventory'
import type { DesignSource } from '../records'
import { designMdRules } from './design-md'
import { featuresBlock, scriptRules } from './draw'

/**
 * Counted in UTF-16 code units, after trimming. A longer premise is cut at this point without a
 * mark, and the prompt doesn't tell the agent that words are missing.
 */
const LONGEST_PREMISE = 4000

/** The mark in the agent's answer when Figma doesn't show the design. */
export const FIGMA_NOT_READY = 'PLOVIN_FIGMA_NOT_READY'

/**
 * These rules are the same for every import, so nothing in them depends on the project, the tool
 * or the features; importPrompt adds all of that. The file names come from the inventory module,
 * so this text and the instructions in IMPORT_FILES name the same files.
 */
export const IMPORT_PROTOCOL = [
  'You are running inside Plovin Arbenza, stage 04 — Screen flow, in import mode: the product’s design already exists in a design tool, and you bring it into the pipeline exactly as it is. You design nothing, and change nothing in it. The user reviews what you found, then approves, and later stages build the product from it.',
  '- Never ask the user questions in this stage. Decide from the design.',
  `- Write ${SCREENS_FILE} (plain JSON, no comments, no code fences) and ${DESIGN_MD} with the file tools.`,
  '- End with a reply of one or two sentences about what you imported.',
].join('\n')

interface ImportInputs {
  /**
   * The name opens the prompt. The id is used for Pen.dev alone, where scriptRules needs it.
   */
  project: { id: string; name: string }
  /** What the product is, in the user's words. */
  premise: string | null
  /**
   * Its toolId picks the branch of the prompt. Pen.dev's block then uses the label, and Figma's
   * uses nodeId and link.
   */
  source: DesignSource
  /** The features in scope, for finding what the design lacks. Most imports have none. */
  features: readonly ProductFeature[]
  /** The design file's absolute path. Figma's designs have none. */
  penPath: string
}

/**
 * Goes from what is known (project, premise, features) to where the design is, then to what has to
 * be written. Each entry is one block of the prompt, and a block without content is a falsy value
 * in the list rather than a separate branch.
 */
export function importPrompt({ project, premise, source, features, penPath }: ImportInputs): string {
  // A null premise gives undefined and one of blanks gives an empty string. Both are falsy, so the
  // premise block drops out. Trimming comes before the cut, so blanks at the start don't use up
  // the limit: a blank and 5000 letters leave 4000 letters.
  const words = premise?.trim().slice(0, LONGEST_PREMISE)
  // Decides two things that must agree: whether the features are listed, and whether IMPORT_FILES
  // asks for their ids. Were they to differ, the agent would be asked for ids that it has never
  // seen, or told to leave lists empty although it has the features.
  const hasFeatures = features.length > 0
  const blocks = [
    `Project ${project.name}.`,
    words && `What the product is, as the user described it:\n${fence('premise', words)}`,
    hasFeatures && featuresBlock(features),
    ...(source.toolId === 'pen_dev'
      ? [
          penBlock(project.id, penPath, source),
          ...IMPORT_FILES('Pen.dev', 'the frame’s id in the document', hasFeatures),
        ]
      : [
          figmaBlock(source),
          ...IMPORT_FILES('Figma', 'the frame’s Figma node id, such as "12:34"', hasFeatures),
        ]),
  ]
  // Without the filter, join would print false as a word and leave extra blank lines for undefined
  // or empty entries. Blocks are parted by a blank line, while the lines within a block have
  // single breaks.
  return blocks.filter(Boolean).join('\n\n')
}

/**
 * The path stands here twice: plain in the sentence, and as a JSON string in the rule, so that
 * quotes or backslashes in a folder's name arrive escaped in the agent's call. The label is quoted
 * in the same way, which keeps a file name on one line.
 */
const penBlock = (projectId: string, penPath: string, { label }: DesignSource) =>
  [
    `The design is the Pen.dev document ${penPath}, which the user imported from ${JSON.stringify(label)}. It is open in Pen.dev.`,
    'Rules for Pen.dev:',
    '- First read the pen.dev skill with read_skill: "SKILL.md" (no path), then "pen-schema.md" and "execute.md".',
    `- Pass "filePath": ${JSON.stringify(penPath)} in every execute call, and only read: list the top-level frames, their children, the variables and the components. Create, change, move or delete nothing.`,
    ...scriptRules(projectId),
  ].join('\n')

/**
 * With a node id the agent starts at that node. Without one it is sent to the current selection,
 * and the link isn't mentioned, even if there is one. The reply for a design that can't be read
 * takes its mark from FIGMA_NOT_READY, so the prompt and the exported constant stay the same.
 */
const figmaBlock = ({ nodeId, link }: DesignSource) =>
  [
    'The design is the file open in the Figma desktop app. Read it through its MCP server (tools mcp__figma__*), read-only.',
    nodeId
      ? `- The user pointed at node ${nodeId} (${link}). Read it, with the screens in it: it may be a page, a section or a frame.`
      : '- Call get_metadata with no nodeId: it reads the current selection in Figma, or the current page when nothing is selected. Import the screens there.',
    '- get_metadata lists the frames and their node ids, get_design_context gives a frame’s structure, styles and copy, get_variable_defs the variables (tokens) that a node uses, and get_screenshot shows a frame. Read as many frames as it takes to describe every screen, but paste generated code nowhere.',
    `- When Figma answers that nothing is selected or open, or when the file is clearly not this product, stop and reply with ${FIGMA_NOT_READY} and what you saw.`,
  ].join('\n')

/** What the agent has to write, whichever tool has the design. `nodeId` explains the ids of that tool. */
const IMPORT_FILES = (tool: string, nodeId: string, hasFeatures: boolean): string[] => [
  `Write ${SCREENS_FILE}, once you have read the design, with this shape:\n${SHAPE}`,
  [
    'Rules for it:',
    '- "screens": every screen of the product in the design, in the order in which a user meets them, one per top-level frame that is a screen (not component sheets, notes, cover pages or archived frames).',
    `- Ids are kebab-case. nodeId is ${nodeId}. name is the frame’s name. purpose is what the screen is for, under 40 characters.`,
    '- "flows": the main paths through the product as screen ids in order, read from prototype links when the design has them, else from what the screens show.',
    hasFeatures
      ? '- "features": the ids of the features that each screen or flow serves.'
      : '- Every "features" list stays empty.',
    `- "gaps": screens or states that the product obviously needs and the design lacks (an error or empty state, a confirmation), with "feature" ${hasFeatures ? 'the id of the feature that needs it' : 'the kebab-case name of what is missing'} and "screen" the screen that it belongs to; [] when there is none.`,
    '- "components": the names of the reusable components that the design uses. "breakpoints": the frame widths that it was designed for.',
  ].join('\n'),
  designMdRules({
    values: 'from what the design really uses: its variables and styles, else what its frames use most',
    hasVariants: false,
    overview: ` (what the product is, as the design shows it, and that it was imported from ${tool})`,
    last: `Screens (a table of every screen: name, purpose, ${tool} node id; then the flows and their steps)`,
    language: 'the design’s copy',
  }),
]
