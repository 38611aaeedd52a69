// What `require("original-fs")` resolves to; asar.ts creates the object before it patches `fs`.
module.exports = globalThis[Symbol.for("original-fs")];
