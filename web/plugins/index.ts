/** Every folder of a group is a feature. They load by name; whatever needs an order says so where it registers. */
import.meta.glob("./*/*/index.ts", { eager: true });
