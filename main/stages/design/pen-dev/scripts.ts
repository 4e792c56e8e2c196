// Everything that is run inside Pen.dev, in its own scripting calls. What a script answers with is printed behind "PLOVIN:".

export const RESULT = 'PLOVIN:'

const answer = (value: string) => `Print(${JSON.stringify(RESULT)} + JSON.stringify(${value}));`

/** Only finds out whether the document answers. */
export const NOTHING = answer('true')

export interface Frame {
  id: string
  name: string
  width: number | null
  height: number | null
  /** The screen that it was drawn for. */
  screen: string | null
  /** A component. */
  reusable: boolean
}

export const TOP_FRAMES = `const frames = [];
Get(null, node => {
  if (node.type === "frame") {
    const { name, bounds, metadata, reusable } = node;
    const screen = metadata && metadata.screen;
    frames.push({
      id: String(node.id),
      name: typeof name === "string" ? name : "",
      width: Math.round(bounds.width),
      height: Math.round(bounds.height),
      screen: typeof screen === "string" ? screen : null,
      reusable: Boolean(reusable),
    });
  }
  return false;
});
${answer('frames')}`

export const COMPONENTS = `const names = [];
Get(null, node => {
  if (node.reusable) names.push(String(node.name || node.id));
});
${answer('names')}`

/** All but the nodes themselves: a whole document would be too much for one answer. */
export const OUTLINE = `const ids = [];
Get(null, node => {
  ids.push(node.id);
  return false;
});
const { variables, themes } = GetVariables();
${answer('{ ids, variables, themes }')}`

export const wholeNode = (id: unknown): string =>
  answer(`Get(${JSON.stringify(id)}, { includePathGeometry: true })`)

export const exportPng = (id: string, folder: string, scale: number): string =>
  `Export([${JSON.stringify(id)}], "png", ${JSON.stringify(folder)}, { scale: ${scale} });
${answer('true')}`
