import {beforeEach} from "vitest";

function clearWebStorage(): void {
  localStorage.clear();
  sessionStorage.clear();
}

// Test files run one after another in the same origin. Some modules read storage as they are imported, which is
// before any hook runs.
clearWebStorage();
beforeEach(clearWebStorage);
