package com.intellij.task;

public interface ProjectTaskListener {
  default void started(ProjectTaskContext context) {}

  default void finished(ProjectTaskManager.Result result) {}
}
