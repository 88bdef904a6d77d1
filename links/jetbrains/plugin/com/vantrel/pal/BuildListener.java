package com.vantrel.pal;

import com.intellij.task.ProjectTaskContext;
import com.intellij.task.ProjectTaskListener;
import com.intellij.task.ProjectTaskManager;
import java.util.ArrayDeque;
import java.util.Deque;

/**
 * The end of a build does not name the build. A build that starts another waits for it, so the last started ends first.
 */
public final class BuildListener implements ProjectTaskListener {
  private final Deque<String> sessions = new ArrayDeque<>();

  @Override
  public void started(ProjectTaskContext context) {
    Pal.hears(pal -> pal.report("build.started", begin()));
  }

  @Override
  public void finished(ProjectTaskManager.Result result) {
    Pal.hears(pal -> pal.report("build" + outcome(result), end()));
  }

  private synchronized String begin() {
    sessions.push(Ids.next());
    return sessions.peek();
  }

  private synchronized String end() {
    return sessions.isEmpty() ? Ids.next() : sessions.pop();
  }

  private static String outcome(ProjectTaskManager.Result result) {
    if (result.isAborted()) return ".cancelled";
    return result.hasErrors() ? ".failed" : ".succeeded";
  }
}
