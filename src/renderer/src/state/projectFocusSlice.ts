import type { Slice } from './slice.ts';

export interface ProjectFocusSlice {
  /** The row of projects in the top bar is open. */
  readonly projectRowOpen: boolean;

  /** Shows the home screen's row of projects. */
  readonly openProjectRow: () => void;
  readonly closeProjectRow: () => void;
  /** Focuses the window on a project, or with null on all of them. */
  readonly focusProject: (projectId: string | null) => void;
}

export const projectFocusSlice: Slice<ProjectFocusSlice> = ({ set, get }) => ({
  projectRowOpen: false,

  openProjectRow() {
    get().setView('home');
    set({ projectRowOpen: true });
  },
  closeProjectRow: () => set({ projectRowOpen: false }),
  focusProject: (projectId) =>
    void get().changeLayout(({ focusedProjectId: _, ...layout }) => ({
      ...layout,
      ...(projectId !== null && { focusedProjectId: projectId }),
    })),
});
