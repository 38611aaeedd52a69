/** Author and committer of every commit that the program itself writes into a copy of a project. */
export const IMPORT_IDENTITY = Object.freeze({name: "Lumora Import", email: "import@lumora.invalid"});

/** The identity in the form Git's commit objects use. Snapshot commits are recognised by these very bytes. */
export const IDENT = `${IMPORT_IDENTITY.name} <${IMPORT_IDENTITY.email}>`;
