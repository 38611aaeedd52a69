/** Returns the list with the address on it, or null if it is not an address. */
function joinWaitlist(list, email) {
  const address = email.trim().toLowerCase();
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) return null;
  return list.includes(address) ? list : [...list, address];
}

globalThis.joinWaitlist = joinWaitlist;
