/** Where a folder is made that a project needs: in the place for them on the person's computer. */
export const FOLDER_AUTO_CREATE_LOCATION = 'desktop_projects_root'; // assumed
