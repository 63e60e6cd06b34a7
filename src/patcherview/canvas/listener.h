// The canvas reports what happens under the pointer, and during moves and resizes, to its listeners, the last added first. They
// show hints and feedback. An exit may be reported twice.
#pragma once

class PatcherComponent;
class SelectableComponent;

class PatcherComponentListener {
public:
    virtual ~PatcherComponentListener() = default;

    virtual void patcherComponentDeleted(PatcherComponent&) { }
    virtual void outletEntered(PatcherComponent&) { }
    virtual void outletExited(PatcherComponent&) { }
    virtual void inletEntered(PatcherComponent&) { }
    virtual void inletExited(PatcherComponent&) { }
    virtual void connectionStarted(PatcherComponent&) { }
    virtual void connectionEnded(PatcherComponent&) { }
    virtual void boxEntered(PatcherComponent&) { }
    virtual void boxExited(PatcherComponent&) { }
    virtual void boxMouseMoved(PatcherComponent&) { }
    virtual void boxMouseDown(PatcherComponent&) { }
    virtual void boxMouseUp(PatcherComponent&) { }
    virtual void patchlineEntered(PatcherComponent&) { }
    virtual void patchlineMouseMoved(PatcherComponent&) { }
    virtual void patchlineMouseDown(PatcherComponent&) { }
    virtual void patcherMouseUp(PatcherComponent&) { }      // over a cord
    virtual void patchlineExited(PatcherComponent&) { }
    virtual void lockedPatchlineEntered(PatcherComponent&) { }
    virtual void lockedPatchlineExited(PatcherComponent&) { }
    virtual void moveStarted(PatcherComponent&, bool /* by_mouse */) { }
    virtual void moveChanged(PatcherComponent&) { }
    virtual void moveEnded(PatcherComponent&) { }
    virtual void resizeStarted(PatcherComponent&, bool /* by_mouse */) { }
    virtual void resizeChanged(PatcherComponent&) { }
    virtual void resizeEnded(PatcherComponent&) { }

    // The component of a box or cord is about to be deleted. Its object is being freed: send it nothing, and edit nothing here.
    virtual void componentRemoved(PatcherComponent&, SelectableComponent&) { }
};
