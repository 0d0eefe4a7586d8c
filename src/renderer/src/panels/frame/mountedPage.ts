import type { FrameMountRequest } from '../../../../shared/channels/panels.ts';
import type { FrameContent } from '../../frameRealm/FrameView.tsx';

/** A panel's page as a frame shows it, served for as long as that does. */
export function mountedPage(request: Extract<FrameMountRequest, { readonly kind: 'panel' }>): FrameContent {
  return {
    async serve() {
      const { mountId, url } = await ambrovex.plugins.mountFrame(request);
      return { address: url, letGo: () => void ambrovex.plugins.unmountFrame(mountId) };
    },
  };
}
