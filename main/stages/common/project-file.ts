// Names of the files that this computer keeps for a stage of a project, in the user-data folder.

/** Makes an id safe for the name of a file: it comes from the service, and could hold anything. */
export const plainName = (id: string): string => id.replace(/[^\w-]/g, '_')

/** "stage08/prj_1.index.json" */
export const projectFile = (
  folder: 'stage08' | 'stage09' | 'stage10',
  projectId: string,
  ending: string,
): string => `${folder}/${plainName(projectId)}.${ending}`
