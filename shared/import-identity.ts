/** Author and committer of the commits that the application creates in a project copy. */
export const IMPORT_IDENTITY = Object.freeze({name: "Lumora Import", email: "import@lumora.invalid"});

/** The identity as it appears in commit objects. Snapshot commits are recognised by these exact bytes. */
export const IDENT = `${IMPORT_IDENTITY.name} <${IMPORT_IDENTITY.email}>`;
