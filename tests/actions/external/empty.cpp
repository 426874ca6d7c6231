// A module without entries.
